import { DAY, SECOND } from '../../../shared/base/time'
import { quotePrice } from '../../../shared/products/sale-price'
import { itemCode, tossStockQuantity } from '../../../shared/toss/options/items'
import { Dice } from '../../dice'
import type { Goods } from '../../goods'
import type { NewGoods } from '../../new-goods'
import { FILES } from '../hosts'
import { COLOUR, QUANTITY } from './categories'
import { isInspected, type Item, type Product, type ProductForm, type Reasons, summaryOf } from './product'

/** What an inspection ends with. Without reasons the product has passed. */
export interface Verdict {
  /** How long it takes. */
  ms?: number
  reasons?: Reasons
}

interface Wanted {
  code: string
  name: string
  price: number
  originPrice?: number
  colours?: readonly string[]
  quantity?: number
  deliveryFee?: number
}

const PLAIN_CATEGORY = 90202

/** The products of all shops, by merchant id. */
export class ProductBook {
  /** How long a deleted product stays in the list. */
  deleteMs = 150 * SECOND
  /** How long it takes until a new product is listed. */
  appearMs = 0
  /** How long new products are inspected, unless a verdict says otherwise. */
  inspectMs = 0
  /** Whether products are inspected again when they get new items. */
  inspectsNewItems = false
  /** What the next inspections of a product end with, by its code. */
  readonly verdicts = new Map<string, Verdict[]>()
  readonly #products = new Map<string, Map<number, Product>>()
  readonly #dice = new Dice(20_270_112)
  #lastId = 70_000_000

  /** Newest first, with deleted ones while the list has them. */
  listed(merchantId: string, now: number): Product[] {
    return this.#all(merchantId, now)
      .filter(
        ({ listedAt, deletedAt }) =>
          listedAt <= now && (deletedAt === undefined || now < deletedAt + this.deleteMs),
      )
      .toReversed()
  }

  /** All that exist, listed or not, the oldest first. */
  of(merchantId: string, now = Date.now()): Product[] {
    return this.#all(merchantId, now).filter(({ deletedAt }) => deletedAt === undefined)
  }

  byCode(merchantId: string, code: string): Product[] {
    return this.of(merchantId).filter(({ form }) => form.productManagementCode === code)
  }

  /** Deleted ones are not found. */
  find(merchantId: string, id: unknown, now: number): Product | undefined {
    const product = this.#products.get(merchantId)?.get(Number(id))
    if (product === undefined || product.deletedAt !== undefined) return undefined
    this.#settle(product, now)
    return product
  }

  create(merchantId: string, form: ProductForm, now: number): Product {
    const product: Product = {
      id: ++this.#lastId,
      form,
      items: [],
      thumbnails: [],
      createdAt: now,
      listedAt: now + this.appearMs,
      inspection: 'COMPLETE',
    }
    this.save(product, form)
    this.#inspect(product, now)
    this.#of(merchantId).set(product.id, product)
    return product
  }

  /** As if it had never been there. */
  forget(merchantId: string, id: number) {
    this.#products.get(merchantId)?.delete(id)
  }

  /** Items without an id are new, and those that are missing are gone. Every picture is stored, also a known one. */
  save(product: Product, form: ProductForm) {
    product.form = form
    product.items = form.items.map((item) => ({
      ...item,
      productItemId: item.productItemId ?? ++this.#lastId,
    }))
    product.thumbnails = [
      ...form.productThumbnails.map(({ productThumbnailImageId: id, productThumbnailUrl: url }) => ({
        id: id ?? ++this.#lastId,
        url,
        source: 'SELLER' as const,
      })),
      ...product.thumbnails.filter(({ source }) => source === 'CROP'),
    ]
  }

  change(product: Product, form: ProductForm, now: number) {
    if (product.isFrozen) return
    const hasNewItems = form.items.some(({ productItemId }) => productItemId === undefined)
    const wasRefused = product.inspection === 'REJECTED'
    this.save(product, form)
    if (wasRefused || (hasNewItems && this.inspectsNewItems)) this.#inspect(product, now)
  }

  /** Of products whose items are in different states, each of them counts. */
  count(merchantId: string, now: number, status?: string): number {
    const listed = this.listed(merchantId, now)
    return status === undefined
      ? listed.length
      : listed.filter((product) => summaryOf(product).status === status).length
  }

  add(merchantId: string, wanted: Wanted, more: Partial<Product> = {}): Product {
    const product = this.create(merchantId, this.#formOf(wanted), Date.now())
    return Object.assign(product, { inspection: 'COMPLETE' }, more)
  }

  /** What the shop has sold for long. */
  addGoods(merchantId: string, goods: readonly Goods[], now = Date.now()) {
    for (const { code, name, price, option } of goods) {
      const createdAt = now - this.#dice.whole(40 * DAY, 300 * DAY)
      this.add(merchantId, { code, name, price, colours: option?.values }, { createdAt, listedAt: createdAt })
    }
  }

  /** What was registered from the supplier's list not long ago, at the shop's prices. */
  addRegistered(
    merchantId: string,
    goods: readonly NewGoods[],
    priceRates: [number, number, number],
    now = Date.now(),
  ) {
    for (const { code, name, cost, colours } of goods) {
      const { salePrice: originPrice, customerPrice: price } = quotePrice(cost, priceRates)
      const createdAt = now - this.#dice.whole(DAY, 30 * DAY)
      const wanted = { code: `QV_${code}`, name, price, originPrice, colours, deliveryFee: 3000 }
      this.add(merchantId, wanted, { createdAt, listedAt: createdAt })
    }
  }

  /** Fills a shop up to these numbers of products with ones that never sold and come from elsewhere. */
  fill(merchantId: string, counts: Readonly<Record<string, number>>, now = Date.now()) {
    for (const [status, count] of Object.entries(counts)) {
      for (let missing = count - this.count(merchantId, now, status); missing > 0; missing--) {
        const serial = (this.#lastId + 1).toString(36).toUpperCase().padStart(6, '0').slice(-6)
        const createdAt = now - this.#dice.whole(DAY, 300 * DAY)
        const quantity = status === 'SOLD_OUT' ? 0 : 100
        const wanted = { code: `HM-${serial}`, name: `수납 바구니 ${serial}`, price: 9900, quantity }
        const inspection = { INSPECTING: 'IN_PROGRESS', REJECTED: 'REJECTED' }[status] ?? 'COMPLETE'
        this.add(merchantId, wanted, { createdAt, listedAt: createdAt, inspection })
      }
    }
  }

  #of(merchantId: string): Map<number, Product> {
    const products = this.#products.get(merchantId) ?? new Map<number, Product>()
    this.#products.set(merchantId, products)
    return products
  }

  #all(merchantId: string, now: number): Product[] {
    const products = [...this.#of(merchantId).values()]
    for (const product of products) this.#settle(product, now)
    return products
  }

  #inspect(product: Product, now: number) {
    const [verdict] = this.verdicts.get(product.form.productManagementCode) ?? []
    product.inspection = 'LLM_INSPECTION_IN_PROGRESS'
    product.inspectedAt = now + (verdict?.ms ?? this.inspectMs)
    delete product.reasons
    this.#settle(product, now)
  }

  #settle(product: Product, now: number) {
    if (!isInspected(product) || product.inspectedAt === undefined || product.inspectedAt > now) return
    const { form, thumbnails } = product
    const reasons = this.verdicts.get(form.productManagementCode)?.shift()?.reasons ?? faultsOf(form)
    delete product.inspectedAt
    product.inspection = reasons === undefined ? 'COMPLETE' : 'REJECTED'
    if (reasons !== undefined) product.reasons = reasons
    // The inspection cuts the pictures for the shop's lists.
    if (thumbnails.some(({ source }) => source === 'CROP')) return
    product.thumbnails = thumbnails.flatMap((own) => [
      own,
      { id: ++this.#lastId, url: `${own.url}?crop=1`, source: 'CROP' },
    ])
  }

  #formOf(wanted: Wanted): ProductForm {
    const {
      code,
      name,
      price,
      originPrice = price,
      colours = [],
      quantity = 100,
      deliveryFee = 3000,
    } = wanted
    const itemOf = (colour: string, index: number): Item => ({
      itemManagementCode:
        colours.length > 0 ? `QV_${index + 1}` : itemCode(code.replace(/^QV_/, ''), undefined, 0),
      quantity: tossStockQuantity(quantity, price),
      originPrice,
      regularSalePrice: price,
      isSoldOut: quantity === 0,
      isHide: false,
      isAdultProduct: false,
      isMainOption: index === 0,
      salesOptions: [
        { salesOptionId: COLOUR.id, salesOptionValue: { type: 'TEXT', value: colour } },
        { salesOptionId: QUANTITY.id, salesOptionValue: { type: 'NUMBER', value: 1, unitValue: '개' } },
      ],
      searchOptions: [],
      itemThumbnails: [],
      giftItemIds: [],
    })
    return {
      productName: name,
      productManagementCode: code,
      isHide: false,
      isTaxFree: false,
      leafCategoryId: PLAIN_CATEGORY,
      items: (colours.length > 0 ? colours : ['단일 색상']).map(itemOf),
      deliveryPolicy: {
        deliveryType: 'NORMAL',
        deliveryMethod: 'NORMAL',
        deliveryLocationId: null,
        deliveryFeeType: deliveryFee > 0 ? 'PAID' : 'FREE',
        deliveryFee,
        minimumPurchasePrice: 0,
        preparationDays: 3,
        deliveryCompanyId: 1,
        deliveryBlockedRegionPolicyId: 1,
      },
      exchangeReturnPolicy: { exchangeRefundLocationId: 1, refundOneWayDeliveryFee: 3500 },
      productThumbnails: [{ productThumbnailUrl: `${FILES}/seed/${encodeURIComponent(code)}.jpg` }],
      productAdImages: [],
      productDescriptionHtml: { html: `<img src="${FILES}/seed/detail.jpg">` },
      productMandatoryNotice: { mandatoryNoticeCode: 'ETC_GOODS', mandatoryNoticeItems: [] },
      benefits: [],
      searchTags: [],
    }
  }
}

/** What every inspection finds by itself. */
function faultsOf({ productDescriptionHtml }: ProductForm): Reasons | undefined {
  const pictures = productDescriptionHtml.html.match(/<img[^>]*>/gi) ?? []
  const isOurs = pictures.every((tag) => tag.includes(`src="${FILES}/`) && !/data-src|srcset/i.test(tag))
  return pictures.length > 0 && isOurs
    ? undefined
    : { imageReasons: [{ reason: '상품 상세 이미지를 다운로드할 수 없습니다.' }] }
}
