import { Dice } from '../dice'
import type { Goods } from '../goods'
import { koreanDay } from '../korean-time'
import { someBuyer, someMemo } from './buyers'
import { fillMonth } from './month'
import { type Order, type Purchase, orderKinds, pay } from './order'

const numberOn = (time: number, serial: number) =>
  `${koreanDay(time).replaceAll('-', '')}${10_000_000 + ((serial * 7919) % 90_000_000)}`

/** All orders of a marketplace's stores. */
export class OrderBook {
  readonly #dice = new Dice(20_270_101)
  readonly #goods: ReadonlyMap<string, readonly Goods[]>
  readonly #orders = new Map<string, Map<string, Order>>()
  /** Those of each store in the order in which they are listed, until there is a new one. */
  readonly #sorted = new Map<string, readonly Order[]>()
  #serial: number

  /**
   * `goods`: the products of each store, by its account id. `serial`: where the order numbers begin, because those of two
   * marketplaces must differ.
   */
  constructor(goods: ReadonlyMap<string, readonly Goods[]>, serial = 0) {
    this.#goods = goods
    this.#serial = serial
    for (const accountId of goods.keys()) this.#orders.set(accountId, new Map())
  }

  get accountIds() {
    return [...this.#orders.keys()]
  }

  /** Newest first. */
  of(accountId: string): readonly Order[] {
    const known = this.#sorted.get(accountId)
    if (known !== undefined) return known
    const sorted = [...(this.#orders.get(accountId)?.values() ?? [])].toSorted(
      (a, b) => b.purchase.orderedAt - a.purchase.orderedAt,
    )
    this.#sorted.set(accountId, sorted)
    return sorted
  }

  find(accountId: string, productOrderNo: unknown) {
    return this.#orders.get(accountId)?.get(String(productOrderNo))
  }

  /** Adds this many product orders of the last thirty days; thousands are possible. */
  addMonth(accountId: string, count: number, now = Date.now()) {
    let purchase: Purchase | undefined
    fillMonth(count, now, this.#dice, (orderedAt, together) => {
      if (!together || !purchase) purchase = this.#purchase(accountId, orderedAt)
      return this.#add(purchase)
    })
  }

  /** A buyer orders and pays. */
  addPaid(accountId: string, now = Date.now()): Order {
    const order = this.#add(this.#purchase(accountId, now))
    pay(order, now)
    return order
  }

  #purchase(accountId: string, orderedAt: number): Purchase {
    this.#serial += 1
    return {
      orderNo: numberOn(orderedAt, this.#serial),
      accountId,
      buyer: someBuyer(this.#dice),
      memo: someMemo(this.#dice),
      deliveryFee: this.#dice.pick([0, 3000, 3000, 3500]),
      orderedAt,
    }
  }

  #add(purchase: Purchase): Order {
    const orders = this.#orders.get(purchase.accountId)
    if (!orders) throw new Error(`no store has the account id ${purchase.accountId}`)
    const goods = this.#dice.pick(this.#goods.get(purchase.accountId) ?? [])
    this.#serial += 1
    const order: Order = {
      productOrderNo: numberOn(purchase.orderedAt, this.#serial),
      purchase,
      goods,
      option: goods.option ? `${goods.option.name}: ${this.#dice.pick(goods.option.values)}` : null,
      quantity: this.#dice.pick([1, 1, 1, 1, 2, 3]),
      kind: orderKinds[this.#serial % 20] ?? 'NORMAL_ORDER',
      status: 'PAYMENT_WAITING',
    }
    orders.set(order.productOrderNo, order)
    this.#sorted.delete(purchase.accountId)
    return order
  }
}
