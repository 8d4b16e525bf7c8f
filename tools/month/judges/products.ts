import { groupBy } from '../../../shared/base/lists'
import { HOUR } from '../../../shared/base/time'
import { ST11_EXCEL_PERIOD_CODE } from '../../../shared/st11/products/bulk-row'
import type { LoggedCall } from '../../../stand-ins/server'
import { ON_SALE } from '../../../stand-ins/st11/product-details'
import { isKnown, type Listing, listingsOf } from '../listings'
import type { Shop, World } from '../world'
import type { News } from '../news'
import type { Finding } from './finding'

interface Look {
  listings: Map<string, Listing>
  /** What was on sale at the first look. */
  first: readonly Listing[]
}

/** Whether the shops sell what the supplier has, each product once. */
export class ProductJudge {
  readonly #looks = new Map<Shop, Look>()
  /** Since when each of the supplier's items is as it is now. */
  readonly #states = new Map<string, { status: string; since: number }>()
  /** Codes of what another computer has sent to Toss. It alone follows them until they are inspected, and may be off. */
  readonly #sentElsewhere = new Set<string>()
  /** What was deleted for no good reason. That cannot be mended any more. */
  readonly #mistakes: Finding[] = []

  /** `exchanges`: the shops in which old products make room for new ones. */
  constructor(
    private readonly world: World,
    private readonly exchanges: (shop: Shop) => boolean,
    private readonly news?: Pick<News, 'isLeftToPerson'>,
  ) {}

  /** Call it for each request of a computer that is mostly off. */
  heardElsewhere({ method, path, body }: LoggedCall) {
    if (method === 'POST' && /^\/api-public\/v2\/shopping-internal\/products$/.test(path))
      this.#sentElsewhere.add(body.productManagementCode)
  }

  *look(): Generator<Finding> {
    this.#watchSupplier()
    for (const shop of this.world.shops) {
      const listings = new Map(listingsOf(this.world, shop).map((one) => [one.productNo, one]))
      const onSale = [...listings.values()].filter(({ state }) => state === 'on sale')
      const before = this.#looks.get(shop)
      if (before) this.#findDeleted(shop, before.listings, listings)
      const first = before?.first ?? onSale
      this.#looks.set(shop, { listings, first })
      // What the supplier has given up or the seller has ended need not come back.
      const expected = first.filter(
        ({ productNo, item }) =>
          item?.status !== 'discontinued' && !this.world.ended.has(`${shop.storeId} ${productNo}`),
      )
      if (onSale.length < 0.8 * expected.length) {
        yield fault(shop, 'runs empty', 24 * HOUR, ['supplier:', shop.accountId])
      }
      yield* this.#findFaults(shop, [...listings.values()].filter(isOurs))
      for (const { productNo, code, state } of listings.values()) {
        if (state !== 'on sale' || !this.world.ended.has(`${shop.storeId} ${productNo}`)) continue
        yield fault(shop, `sells ${code} again, which the seller has ended`, 0, [productNo, code])
      }
      if (shop.market === 'st11') yield* this.#findIncomplete(shop)
      if (shop.market === 'toss') yield* this.#findRefused(shop)
    }
    yield* this.#mistakes
  }

  *#findFaults(shop: Shop, listings: readonly Listing[]): Generator<Finding> {
    const offered = listings.filter(({ state }) => state !== 'other')
    for (const [code, alike] of groupBy(offered, (one) => one.code)) {
      // New products are not listed at once. When two computers register the same, the later one goes as soon as it is.
      if (alike.length > 1) yield fault(shop, `sells ${code} ${alike.length} times`, 2 * HOUR, [code])
    }
    for (const { code, state, price, isIncomplete, item } of listings) {
      if (item === undefined) continue
      const { status, price: cost, key } = item
      const isThere = status === 'available'
      if (state === 'on sale' && !isThere) yield fault(shop, `still sells ${code}`, HOUR, [key])
      // 11번가 lets only a person give a product its first options.
      const isLeftToPerson =
        (shop.market === 'st11' && item.options.length > 0 && !isKnown(item)) ||
        this.news?.isLeftToPerson(shop.storeId, key) === true
      if (state === 'sold out' && isThere && !isLeftToPerson)
        yield fault(shop, `does not sell ${code}`, 3 * HOUR, [key])
      if (state === 'on sale' && isIncomplete) yield fault(shop, `sells ${code} incomplete`, 3 * HOUR, [key])
      if (state === 'on sale' && price < cost)
        yield fault(shop, `sells ${code} below its cost`, 2 * HOUR, [key])
    }
  }

  /** Those that 11번가 sells as its form has left them, without options and pictures. */
  *#findIncomplete(shop: Shop): Generator<Finding> {
    const { products, details } = this.world.st11
    for (const product of products.get(shop.accountId) ?? []) {
      const { sellerPrdCd: code, selStatCd } = product
      if (selStatCd !== ON_SALE || details.of(product).selling.periodCode !== ST11_EXCEL_PERIOD_CODE) continue
      yield fault(shop, `has not completed ${code}`, 3 * HOUR, [String(product.prdNo), code])
    }
  }

  /** Those that Toss has refused are corrected, or taken off. What has sold stays as it is. */
  *#findRefused(shop: Shop): Generator<Finding> {
    // Also under a code that the seller gave it.
    const sold = new Set(shop.orders.of(shop.accountId).map(({ goods }) => goods.code.replace(/^QV_/, '')))
    for (const { id, form, inspection } of this.world.toss.products.of(shop.accountId)) {
      const { productManagementCode: code } = form
      if (inspection !== 'REJECTED' || !OUR_CODE.test(code) || sold.has(code.slice(3))) continue
      if (this.#sentElsewhere.has(code)) continue
      yield fault(shop, `leaves ${code} refused`, 6 * HOUR, [String(id), code])
    }
  }

  #watchSupplier() {
    const { warehouse, time } = this.world
    for (const { key, status } of warehouse.items.values()) {
      if (this.#states.get(key)?.status !== status) this.#states.set(key, { status, since: time.now() })
    }
  }

  #findDeleted(shop: Shop, before: ReadonlyMap<string, Listing>, now: ReadonlyMap<string, Listing>) {
    // Marketplaces refuse some new products. Those go, or come back with another number.
    const gone = [...before.values()].filter(
      ({ productNo, state }) => state !== 'other' && !now.has(productNo),
    )
    if (gone.length === 0) return
    const { time } = this.world
    // What was cancelled before anybody had seen it was no sale. The first buyer may come a second before the deletion.
    const orders = shop.orders
      .of(shop.accountId)
      .filter(({ paidAt = Infinity, status }) => paidAt < time.now() - HOUR && status !== 'CANCELED')
    const sold = new Set(orders.map(({ goods }) => goods.productNo))
    // Two computers may register the same at once. Of each two one goes.
    const standing = new Set([...now.values()].map(({ code, state }) => state !== 'other' && code))
    for (const { productNo, code, item } of gone) {
      if (this.world.ended.has(`${shop.storeId} ${productNo}`)) continue
      this.world.history.add(`${shop.title} lost its product ${productNo} ${code}`)
      const words = [productNo, code, ...(item ? [item.key] : [])]
      const { status, since = 0 } = this.#states.get(item?.key ?? '') ?? {}
      const isThere = status === 'available' && since < time.now() - HOUR
      if (sold.has(productNo)) this.#mistakes.push(fault(shop, `deleted ${code}, which has sold`, 0, words))
      else if (isThere && !standing.has(code) && !this.exchanges(shop)) {
        this.#mistakes.push(fault(shop, `deleted ${code}, which the supplier has`, 0, words))
      }
    }
  }
}

/** The application keeps only those right that it has registered. */
const isOurs = ({ code, item }: Listing) => item !== undefined && OUR_CODE.test(code)

const OUR_CODE = /^QV_\w{7}$/

const fault = (shop: Shop, text: string, patienceMs: number, words: readonly string[]): Finding => ({
  judge: 'products',
  text: `${shop.title}: ${text}`,
  patienceMs,
  market: shop.market,
  words,
})
