import type { Order } from '../../stand-ins/orders/order'
import type { OrderBook } from '../../stand-ins/orders/order-book'
import { ask } from './ask'
import { collect, snapshotOf } from './order-steps'
import type { Demo } from './steps'

type Shown = Pick<Order, 'productOrderNo'>

/** What the seller does with the orders of one store, on any marketplace. `accountId` is the store's name there. */
export const atStore = ({ storeId, accountId }: { storeId: string; accountId: string }) => {
  const collectStore = (demo: Demo) => collect(demo, `orders.refreshStoreOrders(${JSON.stringify(storeId)})`)

  /** A buyer orders, and the board shows it. `change` happens before that. */
  const newOrder = async (demo: Demo, orders: OrderBook, change?: (order: Order) => void): Promise<Order> => {
    const order = orders.addPaid(accountId)
    change?.(order)
    await collectStore(demo)
    return order
  }

  /** Calls an order action as the dialogs do. */
  const act = <Result>({ application }: Demo, name: string, ...rest: unknown[]) =>
    ask<Result>(
      application,
      `actions.${name}(${[storeId, ...rest].map((one) => JSON.stringify(one)).join(', ')})`,
    )

  const expectSeen = async (demo: Demo, { productOrderNo }: Shown, category: string): Promise<string> => {
    const { orders } = await snapshotOf(demo)
    const line = orders.find((one) => one.storeId === storeId && one.productOrderNo === productOrderNo)
    if (line?.category !== category) throw new Error(`The board shows ${line?.category}, not ${category}`)
    return category
  }

  return { collectStore, newOrder, act, expectSeen }
}

export const invoice = ({ productOrderNo }: Shown) => [
  { productOrderNo, trackingNumber: '6012-3456-7890', deliveryCompanyCode: 'CJGLS' },
]
