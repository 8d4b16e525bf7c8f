import type { CancelApprovalResult, InvoiceResult } from '../../shared/orders/actions/action-results'
import type { Order } from '../../stand-ins/orders/order'
import type { OrderBook } from '../../stand-ins/orders/order-book'
import type { Site } from '../../stand-ins/server'
import { ask } from './ask'
import { collectStore, snapshotOf } from './steps/order-steps'
import type { StandIns } from './stand-ins'
import type { Demo } from './steps/step'

interface StoreOptions {
  storeId: string
  /** The store's name at its marketplace. */
  accountId: string
  /** What is sold at the marketplace, and where buyers change their minds. */
  shopIn: (standIns: StandIns) => { orders: OrderBook; site: Pick<Site, 'events'> }
  /** The marketplace's number of a line, where it is not that of the order book. */
  numberOf?: (order: Order) => string
}

/** What happens to the orders of one store, and what its seller does with them, on any marketplace. */
export const atStore = ({
  storeId,
  accountId,
  shopIn,
  numberOf = ({ productOrderNo }) => productOrderNo,
}: StoreOptions) => {
  /** Collects the orders, and returns how many there are. `isListed`: whether the marketplace shows an order at all. */
  const collectAll = async (demo: Demo, isListed: (order: Order) => boolean): Promise<number> => {
    const { orders, stores } = await collectStore(demo, storeId)
    const found = orders.filter((line) => line.storeId === storeId)
    const there = shopIn(demo.standIns).orders.of(accountId).filter(isListed).length
    const { state, message } = stores.find((row) => row.storeId === storeId) ?? {}
    if (found.length !== there) {
      throw new Error(`${found.length} of ${there} orders: ${state} ${message ?? ''}`)
    }
    const unsettled = found.filter(({ claimStatus, settlementAmount }) => !claimStatus && !settlementAmount)
    if (unsettled.length > 0) throw new Error(`Nobody knows what is left of ${unsettled.length} lines`)
    return found.length
  }

  /** A buyer orders, and the board shows it. */
  const newOrder = async (demo: Demo): Promise<Order> => {
    const order = shopIn(demo.standIns).orders.addPaid(accountId)
    await collectStore(demo, storeId)
    return order
  }

  /** Calls an order action as the dialogs do. */
  const act = <Result>({ application }: Demo, name: string, ...rest: unknown[]) =>
    ask<Result>(
      application,
      `actions.${name}(${[storeId, ...rest].map((one) => JSON.stringify(one)).join(', ')})`,
    )

  const expectSeen = async (demo: Demo, order: Order, category: string): Promise<string> => {
    const { orders } = await snapshotOf(demo)
    const line = orders.find((one) => one.storeId === storeId && one.productOrderNo === numberOf(order))
    if (line?.category !== category) throw new Error(`The board shows ${line?.category}, not ${category}`)
    return category
  }

  const sendInvoice = (demo: Demo, order: Order) => {
    const item = { trackingNumber: '6012-3456-7890', deliveryCompanyCode: 'CJGLS' }
    const items = [{ productOrderNo: numberOf(order), ...item }]
    return act<InvoiceResult>(demo, 'registerInvoices', items, { confirmFirst: true })
  }

  return {
    collectAll,
    newOrder,
    act,
    expectSeen,
    sendInvoice,

    /** Sends a new order. */
    registerInvoice: async (demo: Demo): Promise<string> => {
      const order = await newOrder(demo)
      const result = await sendInvoice(demo, order)
      if (result.registered.length !== 1 || !order.invoiceNo) throw new Error(JSON.stringify(result))
      return expectSeen(demo, order, '배송중')
    },

    /** Lets a buyer cancel a new order, and approves it. `category`: what the board calls it then. */
    approveCancellation: async (demo: Demo, category: string): Promise<string> => {
      const { orders, site } = shopIn(demo.standIns)
      const order = orders.addPaid(accountId)
      site.events.get('buyer-cancels')?.run({ productOrderNo: order.productOrderNo })
      await collectStore(demo, storeId)
      const result = await act<CancelApprovalResult>(demo, 'approveCancel', [numberOf(order)])
      if (result.approved.length !== 1) throw new Error(JSON.stringify(result))
      return expectSeen(demo, order, category)
    },
  }
}
