/*
 * Keeps the products of each store in memory and makes up the ones that a store starts with. All
 * the ways to create products end in add, which gives out the numbers and builds the form;
 * addGoods, addRegistered and addMany only decide what goes in, and fill calls addMany for what is
 * still lacking. Stores are fixed by the constructor. Readers get the stored objects themselves,
 * so a change to a product is seen by all of them.
 */
import { DAY } from '../../../shared/base/time'
import { immediateDiscount, makePrice } from '../../../shared/products/sale-price'
import { Dice } from '../../dice'
import type { Goods } from '../../goods'
import type { NewGoods } from '../../new-goods'
import type { Channel } from '../accounts'
import {
  type CenterProduct,
  type NewProduct,
  type ProductStatus,
  newForm,
  productStatuses,
  statusOf,
} from './product'

const words = ['접이식', '대용량', '무타공', '휴대용', '원목', '스테인리스', '실리콘', '극세사'] as const
const things = ['수납함', '선반', '옷걸이', '정리함', '물통', '매트', '조명', '바구니', '트레이'] as const
const categories = [
  '생활/건강>수납/정리용품>수납박스',
  '가구/인테리어>인테리어소품>조명',
  '스포츠/레저>캠핑>취사용품',
] as const

/** The products of all stores in the center. */
export class ProductBook {
  /**
   * The made-up values of all stores come from this one dice, so the order of the calls decides
   * which product gets which draw.
   */
  readonly #dice = new Dice(20_270_105)
  readonly #products = new Map<string, Map<number, CenterProduct>>()
  readonly #accountNos = new Map<string, number>()
  /**
   * Both counters are raised before use and shared by all stores, so the first id is 9,000,001 and
   * no id occurs in two stores.
   */
  #lastId = 9_000_000
  #lastChannelNo = 5_000_000_000

  constructor(channels: readonly Pick<Channel, 'accountId' | 'accountNo'>[]) {
    for (const { accountId, accountNo } of channels) {
      this.#products.set(accountId, new Map())
      this.#accountNos.set(accountId, accountNo)
    }
  }

  /** Deleted ones included, newest first. */
  of(accountId: string): CenterProduct[] {
    // The list is new with each call, but its products are the stored ones. Equal times are
    // ordered by id, the later product first. An unknown store gives an empty list.
    return [...(this.#products.get(accountId)?.values() ?? [])].toSorted(
      (a, b) => b.registeredAt - a.registeredAt || b.id - a.id,
    )
  }

  find(accountId: string, id: unknown): CenterProduct | undefined {
    // The keys are numbers while a route gives text, hence the conversion; text that is no number
    // finds nothing. Deleted products stay in the map and are only hidden here.
    const product = this.#products.get(accountId)?.get(Number(id))
    return product && statusOf(product) !== 'DELETE' ? product : undefined
  }

  /** As shoppers and orders know it; deleted ones included. */
  byChannelNo(accountId: string, channelNo: unknown): CenterProduct | undefined {
    return this.of(accountId).find((product) => product.channelNo === Number(channelNo))
  }

  /** By the seller's own code. */
  byCode(accountId: string, code: string): CenterProduct[] {
    return this.of(accountId).filter((product) => product.code === code && statusOf(product) !== 'DELETE')
  }

  counts(accountId: string): Partial<Record<ProductStatus, number>> {
    // A status without products has no entry at all, so callers have to read it with a fallback of
    // 0. Deleted products are not counted.
    const counts: Partial<Record<ProductStatus, number>> = {}
    for (const product of this.#products.get(accountId)?.values() ?? []) {
      const status = statusOf(product)
      if (status !== 'DELETE') counts[status] = (counts[status] ?? 0) + 1
    }
    return counts
  }

  add(accountId: string, wanted: NewProduct, more: Partial<CenterProduct> = {}): CenterProduct {
    const products = this.#products.get(accountId)
    // Reading an unknown store gives nothing, but adding to one throws, since the store has no map
    // to hold the product.
    if (!products) throw new Error(`no store has the account id ${accountId}`)
    // The id is drawn first because the form carries it too. The fields in more are spread last
    // and win over the defaults, as with the channelNo that addGoods passes; the counter moves on
    // all the same.
    const id = ++this.#lastId
    const product: CenterProduct = {
      id,
      channelNo: ++this.#lastChannelNo,
      accountId,
      code: wanted.code,
      category: this.#dice.pick(categories),
      registeredAt: Date.now(),
      sales: 0,
      visits: 0,
      subscription: false,
      form: newForm(id, this.#accountNos.get(accountId) ?? 0, wanted),
      ...more,
    }
    products.set(id, product)
    return product
  }

  /** What the store sells. */
  addGoods(accountId: string, goods: readonly Goods[], now = Date.now()) {
    for (const { code, productNo, name, price, option } of goods) {
      // Between 40 and 300 days, which makes these older than anything from addRegistered, which
      // goes back 30 days at most.
      const age = this.#dice.whole(40 * DAY, 300 * DAY)
      this.add(
        accountId,
        { code, name, price, ...(option && { option }) },
        {
          channelNo: Number(productNo),
          registeredAt: now - age,
          sales: this.#dice.whole(5, 400),
          visits: this.#dice.whole(100, 5000),
        },
      )
    }
  }

  /** What was registered from the supplier's list not long ago, and has not sold yet. */
  addRegistered(accountId: string, goods: readonly NewGoods[], now = Date.now()) {
    for (const { code, name, cost, colours } of goods) {
      const price = makePrice(cost, undefined)
      const option = colours.length > 0 ? { name: '색상', values: colours } : undefined
      const product = this.add(
        accountId,
        { code: `QV_${code}`, name, price, ...(option && { option }) },
        { registeredAt: now - this.#dice.whole(DAY, 30 * DAY) },
      )
      // Set after add, which returns the stored product, because NewProduct has no place for a
      // discount. The mobile discount gets its own copy, so that changing one leaves the other as
      // it is.
      const discount = { value: immediateDiscount(price), discountUnitType: 'WON' }
      product.form.product.customerBenefit = {
        immediateDiscountPolicy: { discountMethod: discount, mobileDiscountMethod: { ...discount } },
      }
    }
  }

  /** Adds this many made-up products that never sold; 50,000 are possible. */
  addMany(accountId: string, count: number, status: ProductStatus = 'SALE', now = Date.now()) {
    // A count of 0 or less adds nothing; fill relies on this.
    for (let index = 0; index < count; index += 1) {
      // Foretells the id that add is about to give and writes it in base 36: 9,000,001 becomes
      // 05CWG1 and the code QV_W05CWG1. Since ids don't repeat, neither do these codes, as long as
      // six digits are enough. Nothing may raise the id between this line and add.
      const serial = (this.#lastId + 1).toString(36).toUpperCase().padStart(6, '0').slice(-6)
      this.add(
        accountId,
        {
          code: `QV_W${serial}`,
          name: `${this.#dice.pick(words)} ${this.#dice.pick(things)} ${serial}`,
          price: this.#dice.whole(50, 500) * 100,
          status,
          stockQuantity: status === 'OUTOFSTOCK' ? 0 : 9999,
        },
        {
          registeredAt: now - this.#dice.whole(DAY, 700 * DAY),
          visits: this.#dice.roll() < 0.1 ? this.#dice.whole(1, 60) : 0,
        },
      )
    }
  }

  /** Fills a store up to these numbers of products. */
  fill(accountId: string, counts: Partial<Record<ProductStatus, number>>, now = Date.now()) {
    // Only adds: with 30 wanted and 20 there it makes 10, with 25 wanted and 30 there it makes
    // none and removes none. As counts leaves out DELETE, a number given for that status is added
    // in full on each call.
    for (const status of productStatuses) {
      this.addMany(accountId, (counts[status] ?? 0) - (this.counts(accountId)[status] ?? 0), status, now)
    }
  }
}
