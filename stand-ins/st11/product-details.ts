/*
 * Keeps the full form of each product in step with its short row in the office's list. A product
 * that was not saved yet gets a form built from its row and its goods; `save` checks a new form
 * against the present one, and `put` stores it and writes name, price, stock and option flag back
 * to the row. The sale status goes the other way: the row holds it, and `of` copies it into the
 * form.
 */
import type { Goods } from '../goods'
import { json, Refusal } from '../server'
import { type Detail, mistakeIn } from './product-mistakes'
import type { Product } from './products'

export const ON_SALE = '103'
export const SOLD_OUT = '104'
export const STOPPED = '105'

/** A product of the seeded shops. Its options have the supplier's codes. */
function seededDetail(product: Product, goods: Goods | undefined): Detail {
  const { option } = goods ?? {}
  const items = (option?.values ?? []).map((value, index) => ({
    values: [value],
    price: 0,
    quantity: 10,
    sellerStockCode: `QV_${index + 1}`,
    stockStatusCode: '01',
  }))
  // `mistakeIn` requires each top-level field of the present form in a save, so a field added here
  // becomes required for products that still have their seeded form.
  return {
    productName: product.prdNm,
    sellPrice: product.selPrc,
    sellerDiscount: null,
    stockQuantity: product.stckQty,
    option:
      option === undefined
        ? null
        : {
            calculated: null,
            custom: null,
            sortCode: '00',
            combination: { names: [{ name: option.name, values: option.values }], items },
          },
    selling: { statusCode: product.selStatCd, periodCode: '3y', endDate: '' },
    delivery: {
      charge: { chargeTypeCode: '01', charge: 0 },
      sendCloseTemplateNo: 7001,
      sendAddressSeq: 11,
      returnAddressSeq: 21,
    },
    detailContent: {
      detail: '<p>상품 설명</p>',
      detailTypeCode: '13',
      afterService: '상세설명 참조',
      returnOrExchange: '상세설명 참조',
    },
    groupMsBidAmount: 0,
    groupPBidAmount: 0,
  }
}

interface DetailsOptions {
  goods: readonly Goods[]
  /** The seller's sending times. */
  templates: readonly { prdInfoTmpltNo: number }[]
}

/** The whole products behind the rows of the office's list. */
export class ProductDetails {
  /**
   * By product number, and filled by `put` alone. Seeded forms are built anew at each reading and
   * not kept here.
   */
  readonly #details = new Map<number, Detail>()
  /** The office takes its time with some new products. */
  readonly #hiddenUntil = new WeakMap<Product, number>()

  constructor(private readonly options: DetailsOptions) {}

  of(product: Product): Detail {
    const { prdNo, selStatCd } = product
    const goods = this.options.goods.find(({ productNo }) => Number(productNo) === prdNo)
    const detail = this.#details.get(prdNo) ?? seededDetail(product, goods)
    // Other screens change `selStatCd` on the row directly, so a status stored with the form may
    // be out of date and is replaced. The copy is shallow: apart from `selling`, nested objects
    // are those of the stored form.
    return { ...detail, selling: { ...detail.selling, statusCode: selStatCd } }
  }

  hideUntil(product: Product, time: number) {
    this.#hiddenUntil.set(product, time)
  }

  /**
   * A product without an entry counts as shown from time 0. As an arrow function it keeps `this`
   * when it is handed on as a bare function.
   */
  readonly isShown = (product: Product, time: number): boolean =>
    time >= (this.#hiddenUntil.get(product) ?? 0)

  /** What the edit screen saves. The office adds to it, and answers nothing of it. */
  save(product: Product, body: Detail) {
    // Checked before anything is written, so a refused save leaves both form and row as they were.
    const mistake = mistakeIn(body, this.of(product), this.options.templates)
    if (mistake !== undefined) throw new Refusal(json({ message: mistake }, 400))
    this.put(product, body)
    // Must follow `put`, which sets the new stock. A stopped product stays stopped whatever its
    // stock; the others are on sale with at least one piece and sold out at 0.
    if (product.selStatCd !== STOPPED) product.selStatCd = product.stckQty > 0 ? ON_SALE : SOLD_OUT
  }

  put(product: Product, body: Detail) {
    const { sellPrice, sellerDiscount: discount, option, productName } = body
    const items: Detail[] = option?.combination?.items ?? []
    // With options, the sum of their quantities replaces the stock that was sent: options of 3 and
    // 4 pieces give 7.
    const stockQuantity =
      items.length > 0 ? items.reduce((sum, { quantity }) => sum + quantity, 0) : body.stockQuantity
    const dates = { limitDateYn: 'N', startDate: '2026-01-01', endDate: '9999-12-31', couponYn: 'N' }
    // A missing discount and one of 0 are both stored as null, and the row then shows the full
    // price.
    const sellerDiscount = discount?.amount ? { ...discount, ...dates } : null
    this.#details.set(product.prdNo, { ...body, stockQuantity, sellerDiscount })
    const { discountMethodCode: method, amount = 0 } = sellerDiscount ?? {}
    product.prdNm = productName
    // Method `02` is a percentage, rounded to tens: 5 of 12,300 is 615, which becomes 620 and
    // leaves 11,680. Otherwise the amount is taken off as it is.
    product.selPrc = sellPrice - (method === '02' ? Math.round((sellPrice * amount) / 1000) * 10 : amount)
    product.stckQty = stockQuantity
    product.optYn = items.length > 0 ? 'Y' : 'N'
  }
}
