import { DAY } from '../shared/base/time'
import { Dice } from './dice'
import type { Purchase, Warehouse } from './ownerclan/warehouse'
import { type OwnerclanLogin, st11Store, stores, tossStore, webStore } from './seed'
import type { Order } from './orders/order'
import type { OrderBook } from './orders/order-book'

/** The sellers buy more than this from the supplier before they pay in again. */
const BALANCE = 2_000_000

/** The orders of each marketplace. */
interface Books {
  smartstore: OrderBook
  toss: OrderBook
  st11: OrderBook
}

const sellersIn = ({ smartstore, toss, st11 }: Books) => [
  ...[...stores, webStore].map((store) => ({ ...store, accountId: store.naverAccountId, book: smartstore })),
  { ...tossStore, accountId: tossStore.toss.merchantId, book: toss },
  { ...st11Store, accountId: st11Store.st11.sellerNo, book: st11 },
]

/**
 * Buys from the supplier what the stores have sold in the last two weeks and confirmed. A few purchases name no order,
 * as if somebody had made them by hand.
 */
export function buySoldGoods(warehouse: Warehouse, books: Books, now = Date.now()) {
  const dice = new Dice(4711)
  for (const { accountId, ownerclan, title, book } of sellersIn(books)) {
    const account = warehouse.account(ownerclan.userName)
    const purchases = new Map<string, Order[]>()
    for (const order of book.of(accountId)) {
      const { orderNo, orderedAt } = order.purchase
      const wanted = order.placedAt !== undefined && order.claim === undefined && orderedAt > now - 14 * DAY
      if (wanted && warehouse.itemFor(order.goods)) {
        purchases.set(orderNo, [...(purchases.get(orderNo) ?? []), order])
      }
    }
    for (const [orderNo, orders] of purchases) {
      const [first] = orders
      if (first === undefined) continue
      const { placedAt = now, invoiceNo } = first
      const memo = dice.roll() < 0.1 ? '' : orderNo
      const bought = buyFor(warehouse, { ownerclan, title }, first.purchase, orders, memo)
      const sent = invoiceNo !== undefined || dice.roll() < 0.4
      for (const purchase of bought) {
        purchase.createdAt = placedAt
        warehouse.advance(purchase, sent ? 'shipped' : 'preparing', invoiceNo)
      }
    }
    account.balance = BALANCE
  }
}

/** Buys what these lines of one order need, as somebody does at the supplier's own site. */
export function buyFor(
  warehouse: Warehouse,
  { ownerclan, title }: { ownerclan: OwnerclanLogin; title: string },
  sold: Order['purchase'],
  orders: readonly Order[],
  memo: string,
): Purchase[] {
  const { name, phone, place, door } = sold.buyer
  return warehouse.buy(warehouse.account(ownerclan.userName), {
    recipient: {
      name,
      phoneNumber: phone,
      destinationAddress: { addr1: place.road, addr2: door, postalCode: place.zip },
    },
    sender: { name: title, phoneNumber: '02-000-0000' },
    products: orders.map(({ goods, quantity, option }) => ({
      itemKey: warehouse.itemFor(goods)?.key ?? '',
      quantity,
      optionAttributes: option === null ? [] : [option.split(': ')[1] ?? ''],
    })),
    note: memo,
    sellerNote: memo,
    ordererNote: sold.memo ?? '',
  })
}

/** The seller has bought so many things in the last two weeks, for orders that nobody asks about. */
export function buyForOthers(warehouse: Warehouse, { userName }: OwnerclanLogin, count: number, now: number) {
  const account = warehouse.account(userName)
  const { balance } = account
  const items = [...warehouse.items.values()].filter(({ options }) => options.length === 0)
  for (let index = 0; index < count; index++) {
    const number = `sold-${index}`
    account.balance = Infinity
    const bought = warehouse.buy(account, {
      recipient: {
        name: number,
        phoneNumber: `010-${1000 + (index % 9000)}-${1000 + (index % 8999)}`,
        destinationAddress: { addr1: '서울시 중구', addr2: '1', postalCode: '04524' },
      },
      sender: { name: '하나생활마켓', phoneNumber: '02-000-0000' },
      products: [{ itemKey: items[index % items.length]?.key ?? '', quantity: 1, optionAttributes: [] }],
      note: number,
      sellerNote: number,
      ordererNote: '',
    })
    for (const purchase of bought) {
      purchase.createdAt = now - 14 * DAY + Math.round(((index + 1) * 14 * DAY) / (count + 1))
      warehouse.advance(purchase, 'shipped')
    }
  }
  account.balance = balance
}
