/*
 * Turns the rows of an uploaded spreadsheet into listed products, or into an error message per
 * row. In upload the whole file is refused when it is unreadable, too big or over the day's limit;
 * after that each row stands alone, checked by #mistakeIn and created by #create. The public maps,
 * sets and numbers are switches, set beforehand, that change these outcomes. The other routes
 * answer the questions about names, categories and notices that go with an upload.
 */
import { type Call, json, type Site } from '../server'
import type { St11Login } from '../seed'
import type { ProductDetails } from './product-details'
import type { Product } from './products'
import { sellerOf, type Visitor } from './sessions'
import { REQUIRED, type UploadedRow, uploadedFile, uploadedRows } from './uploaded-form'

/**
 * An absent key means the default: a leaf category, open to the seller, without adult
 * certification.
 */
interface CategoryRules {
  leaf?: false
  /** Why the seller may not register products there. */
  restrictionReasons?: string[]
  adultCertificationRequired?: true
}

interface Template {
  prdInfoTmpltNo: number
  sendCloseClfCd: string
  sendCompletionTerm: number
}

interface RegistrationsOptions {
  products: ReadonlyMap<string, Product[]>
  details: ProductDetails
  templates: readonly Template[]
}

const UNREADABLE = '엑셀파일을 읽는 도중 문제가 발생하였습니다'
const MOST_ROWS = 20
const LONGEST_TEXT = 255
const NOTICE = '상품상세설명 참조'
/** What the notice of any product must tell here. */
const NOTICE_ITEMS = ['11800', '11905', '23756033', '23759100', '23760386']
const FIRST_NUMBER = 8_900_000_001

/**
 * The office's registration of many products: it creates them without options, and with a placeholder for a detail page.
 * Whoever has uploaded them completes them afterwards.
 *
 *     registrations.refused.set('QV_W1A2B3C', '금지어가 있습니다.')     // no product, and this error
 *     registrations.unmentioned.add('QV_W1A2B3C')                     // a product, but no word about it
 *     registrations.createAfterMs = 60_000                            // the products come later
 *     office.fail(UPLOAD, { carriedOut: true, ending: 'dropped' })    // the answer is lost
 */
export class Registrations {
  /**
   * From the seller's product code to the error message, which wins over anything #mistakeIn would
   * say.
   */
  readonly refused = new Map<string, string>()
  readonly unmentioned = new Set<string>()
  createAfterMs = 0
  /** How many products a seller may register in a day. */
  dailyLimit = 500
  readonly categories = new Map<string, CategoryRules>()
  /**
   * Read by the route that checks product names; upload does not look at them.
   */
  readonly forbiddenWords = new Set<string>()
  /** All files that were taken, oldest first. */
  readonly uploads: UploadedRow[][] = []
  /**
   * Products created per seller and Korean day. Refused rows are not in it.
   */
  readonly #counts = new Map<string, number>()
  /**
   * Holds the number the next product gets, since #create reads it before it counts up. reset
   * leaves it alone, so new products cannot take the numbers of those that stay.
   */
  #lastNumber = FIRST_NUMBER

  constructor(private readonly options: RegistrationsOptions) {}

  /** As at the beginning. Products that were registered stay. */
  reset() {
    for (const list of [this.refused, this.unmentioned, this.categories, this.forbiddenWords]) list.clear()
    this.uploads.length = 0
    this.#counts.clear()
    this.createAfterMs = 0
    this.dailyLimit = 500
  }

  /** All products that were to come later are there now. */
  reveal() {
    for (const product of [...this.options.products.values()].flat())
      this.options.details.hideUntil(product, 0)
  }

  /**
   * Each handler goes through sellerOf, which throws a Refusal for a visitor without a login or
   * with a second factor outstanding, so nothing is answered or created for them.
   */
  routes({ office, apis }: Record<'office' | 'apis', Site<Visitor>>) {
    office.on<unknown>('POST /product/UnitProductRegAjaxAction.tmall?method=uploadBulkProduct', (call) => {
      const { body, headers, time } = call
      return json(this.upload(sellerOf(call), uploadedFile(body, headers['content-type']), time))
    })
    const v1 = '/product/bruce/selleroffice/v1'
    apis.on(`GET ${v1}/seller`, (call) => {
      const { nickname } = sellerOf(call)
      // Only the representative nickname is the login's own, and #mistakeIn accepts no other in
      // the 닉네임 column.
      return json({ storeNicknames: [{ nickname: '다른 이름' }, { nickname, representative: true }] })
    })
    apis.on(`GET ${v1}/category/search/recommend-by-product-name`, (call) => {
      sellerOf(call)
      const name = call.query.productName ?? ''
      // The category follows from the first character alone: a name that starts with 'A' (65) gets
      // 1010065.
      const displayCategoryNumber = 1_010_000 + (name.codePointAt(0) ?? 0)
      const proposals = [
        { leafYn: 'N', displayCategoryNumber: 1 },
        { leafYn: 'Y', displayCategoryNumber },
      ]
      return json(name.trim() === '' ? [] : proposals)
    })
    const rulesOf = (call: Call<Visitor, unknown>) => {
      sellerOf(call)
      return this.categories.get(call.params.id ?? '') ?? {}
    }
    apis.on(`GET ${v1}/category/:id/detail`, (call) =>
      json({ leaf: rulesOf(call).leaf ?? true, displayCategory2No: 1_001_001 }),
    )
    apis.on(`GET ${v1}/category/authority/:id`, (call) => {
      const { restrictionReasons = [] } = rulesOf(call)
      return json({ categoryAuthorized: restrictionReasons.length === 0, restrictionReasons })
    })
    apis.on(`GET ${v1}/category/:id/constraints`, (call) =>
      json({ adultCertificationRequired: rulesOf(call).adultCertificationRequired ?? false }),
    )
    apis.on(`GET ${v1}/notifications`, (call) => {
      sellerOf(call)
      const isAsked = call.query.notificationTypeNo === '891045' && Number(call.query.displayCategoryNo) > 0
      return json(isAsked ? NOTICE_ITEMS.map((attributeValueCode) => ({ attributeValueCode })) : [])
    })
    apis.on('POST /product/hulk/v2/productCleansing/prdNm', (call) => {
      sellerOf(call)
      const words = [...this.forbiddenWords].filter((word) => call.query.prdNm?.includes(word))
      return json({ result: words.length > 0 ? '02' : '01', words })
    })
  }

  /** Registers the products of a file. Returns what the office answers. */
  upload(
    { sellerNo, nickname }: Pick<St11Login, 'sellerNo' | 'nickname'>,
    file: Uint8Array | undefined,
    time = Date.now(),
  ) {
    const rows = file && uploadedRows(file)
    if (rows === undefined || rows.length === 0) return { error: UNREADABLE }
    const isLong = (row: UploadedRow) => Object.values(row).some((cell) => String(cell).length > LONGEST_TEXT)
    // One cell of 256 characters or a 21st row refuses the whole file, before anything is counted
    // or kept in uploads.
    if (rows.length > MOST_ROWS || rows.some(isLong)) return { error: UNREADABLE }
    // Nine hours are added to count by the Korean day: 2026-03-01T15:30Z falls on 2026-03-02.
    const day = `${sellerNo} ${new Date(time + 9 * 3_600_000).toISOString().slice(0, 10)}`
    const count = this.#counts.get(day) ?? 0
    // The rows count in full here, though some may be refused later: with 495 created and a limit
    // of 500, a file of 6 is turned away and one of 5 is taken.
    if (count + rows.length > this.dailyLimit) {
      return { error: `상품 등록은 1일 ${this.dailyLimit}개 까지만 가능합니다.` }
    }
    this.uploads.push(rows)
    const resultList = rows.flatMap((row) => {
      const code = String(row['판매자 상품코드'])
      const mistake = this.refused.get(code) ?? this.#mistakeIn(row, nickname)
      if (mistake !== undefined) {
        return [{ FIELD판매자상품코드: code, FIELD에러메시지: mistake }]
      }
      // Only created rows use up the limit, including those in unmentioned, which the answer
      // leaves out.
      this.#counts.set(day, (this.#counts.get(day) ?? 0) + 1)
      const prdNo = this.#create(row, sellerNo, time)
      return this.unmentioned.has(code) ? [] : [{ FIELD판매자상품코드: code, prdNo, FIELD에러메시지: '' }]
    })
    return { resultList }
  }

  /**
   * Returns the first mistake found, or undefined for a good row. Price, stock and template must
   * be number cells, as Number.isInteger and === convert nothing: a price that arrives as the text
   * '12000' is refused.
   */
  #mistakeIn(row: UploadedRow, nickname: string): string | undefined {
    const missing = REQUIRED.filter((header) => header !== '' && row[header] === '')
    if (missing.length > 0) return `필수 항목을 입력해 주세요. (${missing.join(', ')})`
    if (row.닉네임 !== nickname) return '닉네임을 확인해 주세요.'
    if (!Number.isInteger(row.판매가) || Number(row.판매가) % 10 !== 0 || Number(row.판매가) < 10) {
      return '판매가는 10원 단위로 입력해 주세요.'
    }
    if (!Number.isInteger(row.재고수량) || Number(row.재고수량) < 1) return '재고수량을 입력해 주세요.'
    // Blank, or an amount followed by -01, such as 1000-01. #create relies on this form when it
    // parses the amount.
    if (!/^(?:\d+-01)?$/.test(String(row.기본즉시할인))) return '기본즉시할인을 확인해 주세요.'
    if (!/^(?:\d\d\|\d\d\n?)+$/.test(String(row.인증정보))) return '인증정보를 확인해 주세요.'
    const hasNotice = NOTICE_ITEMS.every((code, index) => {
      const cells: Record<string, string | number> = row
      // Codes are compared as texts and by position: 고시항목코드1 must hold the text 11800, not the
      // number.
      return cells[`고시항목코드${index + 1}`] === code && cells[`고시상세항목내용${index + 1}`] === NOTICE
    })
    if (!hasNotice) return '상품정보제공고시를 확인해 주세요.'
    const template = this.options.templates.find(
      ({ prdInfoTmpltNo }) => prdInfoTmpltNo === row['발송예정일 설정'],
    )
    if (!template || (template.sendCloseClfCd === '01' && template.sendCompletionTerm > 2)) {
      return '발송예정일 템플릿을 확인해 주세요.'
    }
    return undefined
  }

  #create(row: UploadedRow, sellerNo: string, time: number): number {
    const { products, details } = this.options
    const product: Product = {
      prdNo: this.#lastNumber++,
      prdNm: String(row.상품명),
      selStatCd: '103',
      stckQty: Number(row.재고수량),
      selPrc: 0,
      optYn: 'N',
      sellerPrdCd: String(row['판매자 상품코드']),
      createDt: new Date(time + 9 * 3_600_000).toISOString().slice(0, 10).replaceAll('-', '/'),
    }
    // parseInt stops at the hyphen, so 1000-01 gives 1000. A blank cell gives NaN, which is not
    // above 0 and so means no discount, as does 0-01.
    const amount = Number.parseInt(String(row.기본즉시할인), 10)
    details.put(product, {
      productName: product.prdNm,
      sellPrice: row.판매가,
      sellerDiscount: amount > 0 ? { discountMethodCode: '01', amount } : null,
      stockQuantity: product.stckQty,
      option: null,
      selling: { statusCode: '103', periodCode: row.판매기간, endDate: '' },
      delivery: {
        charge: { chargeTypeCode: row['배송비 설정'], charge: row.배송비 },
        sendCloseTemplateNo: row['발송예정일 설정'],
        // The seller's own choice is not in the form.
        sendAddressSeq: 11,
        returnAddressSeq: 21,
      },
      detailContent: {
        detail: row.상세설명,
        detailTypeCode: '10',
        afterService: row['A/S 안내정보'],
        returnOrExchange: row['반품/교환 안내'],
      },
      groupMsBidAmount: 100,
      groupPBidAmount: 100,
    })
    // With createAfterMs at 60000 the product is hidden until a minute after the upload, though
    // its number is returned at once.
    if (this.createAfterMs > 0) details.hideUntil(product, time + this.createAfterMs)
    products.get(sellerNo)?.push(product)
    return product.prdNo
  }
}
