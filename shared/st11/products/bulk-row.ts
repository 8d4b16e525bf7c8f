import type { St11DeliverySetting } from '../../account/settings-record'
import { productDetailHtml } from '../../products/detail-html'
import type { PreparedProduct } from '../../products/prepared-product'
import { sellerCode } from '../../products/seller-code'
import type { StoreSettingsView } from '../../stores/store-record'
import type { St11BulkHeader } from './bulk-columns'
import type { SellerDiscount } from './discount'
import { imageParts } from './image-address'
import { buildSt11Notices, buildSt11Options, buildSt11Origin, computeSt11Pricing } from './offer'
import type { St11Option } from './option-section'

/** The office takes no more products in one file. */
export const ST11_BULK_CHUNK = 20
/** The sale period of a product that was registered with a file and not completed yet. */
export const ST11_EXCEL_PERIOD_CODE = '108'
/** Its detail page until then: the form has no room for a real one. */
export const ST11_DETAIL_PLACEHOLDER = '<p>상세설명</p>'

const MOST_TEXT = 255
const MOST_NOTICES = 14
/** The office offers it as a choice. Any other wording counts as a text of one's own. */
const SEE_DETAIL = '상품상세설명 참조'
/** The notice for all goods that have none of their own. */
export const ST11_NOTICE_TYPE = '891045'

/** A product as a row of the form. Columns that it does not name stay empty. */
export type St11BulkCells = Partial<Record<St11BulkHeader, string | number>>

/** What the form can't take. It is written into the product once that is registered. */
export interface St11BulkFix {
  productName: string
  option: St11Option | null
  stockQuantity: number
  sellPrice: number
  sellerDiscount: SellerDiscount | null
  detail: { detail: string; afterService: string; returnOrExchange: string }
  sendCloseTemplateNo: number
  sendAddressSeq: number
  returnAddressSeq: number
}

export interface St11BulkRowInput {
  product: PreparedProduct
  store: StoreSettingsView
  name: string
  categoryId: number
  /** The seller's name in the shop. */
  nickname: string
  /** A sending time that the form may contain, which the chosen one may not be. */
  excelTemplateNo: number
  delivery: St11DeliverySetting
  /** What the category's notice must tell. */
  notificationItems: readonly { attributeValueCode: string }[]
}

type St11BulkRowResult = { ok: true; cells: St11BulkCells; fix: St11BulkFix } | { ok: false; reason: string }

export function buildSt11BulkRow(input: St11BulkRowInput): St11BulkRowResult {
  const { product, store, name, delivery, notificationItems } = input
  const offer = buildSt11Options(product, store)
  if (!offer.ok) return offer
  if (notificationItems.length > MOST_NOTICES) {
    return { ok: false, reason: '11번가 고시 항목이 14개를 넘어 엑셀로 등록할 수 없습니다' }
  }
  const pricing = computeSt11Pricing(product, store, offer, delivery)
  const { sellPrice, sellerDiscount, deliveryFee, returnFee, exchangeFee, jejuFee, islandFee } = pricing
  const notices = buildSt11Notices(store, returnFee, exchangeFee)
  const origin = buildSt11Origin(product.origin)
  const [first = '', ...others] = product.images
  const [second, third, fourth] = others.slice(0, 3).filter(isTaken)

  const cells: St11BulkCells = {
    카테고리코드: input.categoryId,
    상품명: name,
    '대표 이미지': first,
    '추가이미지 1': second,
    '추가이미지 2': third,
    '추가이미지 3': fourth,
    상세설명: ST11_DETAIL_PLACEHOLDER,
    '상품리뷰/구매후기': 'Y',
    서비스상품: '01',
    판매방식: '01',
    상품상태: '01',
    판매기간: ST11_EXCEL_PERIOD_CODE,
    판매가: sellPrice,
    기본즉시할인: sellerDiscount ? `${sellerDiscount.amount}-01` : '',
    // Options and their stock come later.
    재고수량: offer.option === null ? offer.stockQuantity : 1,
    닉네임: input.nickname,
    '미성년자 구매가능': 'Y',
    '부가세/면세상품': '01',
    '판매자 상품코드': sellerCode(product.productId),
    원산지: origin.code,
    '원산지 상세지역': origin.name,
    인증정보: '01|03\n02|03\n03|03\n04|05',
    해외구매대행상품: '01',
    고시유형코드: ST11_NOTICE_TYPE,
    ...noticeCells(notificationItems),
    '가격비교 사이트 등록': 'Y',
    배송가능지역: '01',
    배송방법: '01',
    발송택배사: '00034',
    '발송예정일 설정': input.excelTemplateNo,
    '배송비 설정': deliveryFee > 0 ? '02' : '01',
    배송비: deliveryFee > 0 ? deliveryFee : 0,
    묶음배송: 'Y',
    결제방법: '03',
    도서산간배송비: `01-${jejuFee}|02-${islandFee}`,
    반품배송비: returnFee,
    '초기무료배송시 반품배송비': '02',
    교환배송비: exchangeFee,
    'A/S 안내정보': notices.afterService,
    '반품/교환 안내': notices.returnOrExchange,
  }
  const refusal = refusalOf(cells)
  if (refusal !== undefined) return { ok: false, reason: refusal }

  const fix: St11BulkFix = {
    productName: name,
    option: offer.option,
    stockQuantity: offer.stockQuantity,
    sellPrice,
    sellerDiscount,
    detail: { detail: productDetailHtml(product, store), ...notices },
    sendCloseTemplateNo: delivery.sendCloseTemplateNo,
    sendAddressSeq: delivery.sendAddressSeq,
    returnAddressSeq: delivery.returnAddressSeq,
  }
  return { ok: true, cells, fix }
}

/** The office takes other pictures than the first one only in these forms. */
const isTaken = (image: string): boolean =>
  /\.(?:jpe?g|png)$/i.test(imageParts(image)?.path ?? image.replace(/\?.*/s, ''))

function noticeCells(items: St11BulkRowInput['notificationItems']): St11BulkCells {
  const cells = items.flatMap(({ attributeValueCode }, index) => [
    [`고시항목코드${index + 1}`, attributeValueCode],
    [`고시상세항목내용${index + 1}`, SEE_DETAIL],
  ])
  // The form has as many columns as there may be items.
  return Object.fromEntries(cells)
}

/** One bad cell would cost all products of the file their registration. */
function refusalOf(cells: St11BulkCells): string | undefined {
  for (const [header, cell] of Object.entries(cells)) {
    if (typeof cell === 'number' && !Number.isFinite(cell)) return '판매가·배송비를 계산할 수 없습니다'
    const refusal = tooLongText(header, cell)
    if (refusal !== undefined) return refusal
  }
  return undefined
}

export const tooLongText = (header: string, cell: string | number | undefined): string | undefined =>
  typeof cell === 'string' && cell.length > MOST_TEXT
    ? `엑셀 셀은 ${MOST_TEXT}자를 초과할 수 없습니다 (${header}: ${cell.length}자)`
    : undefined
