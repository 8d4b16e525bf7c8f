import type { CancelApprovalResult, InvoiceResult } from '../../shared/orders/action-results'
import type { DeletionProgress } from '../../shared/products/deletion-record'
import type { Order } from '../../stand-ins/orders/order'
import { st11Store } from '../../stand-ins/seed'
import { cancelList, statusCode } from '../../stand-ins/st11/order-rows'
import { until } from '../until'
import { ask } from './ask'
import { atStore, invoice } from './at-store'
import type { Step } from './steps'

const { storeId, st11 } = st11Store
const { sellerNo } = st11
const { act, collectStore, newOrder, expectSeen } = atStore({ storeId, accountId: sellerNo })
/** 11번가 names a line by its order and its place there. These buyers want one thing only. */
const lineOf = ({ purchase }: Order) => ({ productOrderNo: `${purchase.orderNo}-1` })

/** An earlier step has logged the store in. */
export const st11ShopSteps: readonly Step[] = [
  {
    name: 'st11-orders-collected',
    async run(demo) {
      const { orders, stores } = await collectStore(demo)
      const found = orders.filter((line) => line.storeId === storeId)
      // An order with neither a status code nor a place in a cancel list is left out of the number
      // expected below.
      const isListed = (order: Order) => statusCode(order) !== undefined || cancelList(order) !== undefined
      const there = demo.standIns.st11.orders.of(sellerNo).filter(isListed).length
      // The store's row serves only the error text. The empty object keeps the destructuring from
      // throwing when the store has no row.
      const { state, message } = stores.find((row) => row.storeId === storeId) ?? {}
      if (found.length !== there) {
        throw new Error(`${found.length} of ${there} orders: ${state} ${message ?? ''}`)
      }
      // A line without a claim needs a settlement amount, and an amount of 0 fails like a missing
      // one. Lines with a claim are exempt.
      const unsettled = found.filter(({ claimStatus, settlementAmount }) => !claimStatus && !settlementAmount)
      if (unsettled.length > 0) throw new Error(`Nobody knows what is left of ${unsettled.length} lines`)
      return found.length
    },
  },
  {
    name: 'st11-invoice-registered',
    async run(demo) {
      const order = await newOrder(demo, demo.standIns.st11.orders)
      const items = invoice(lineOf(order))
      const result = await act<InvoiceResult>(demo, 'registerInvoices', items, { confirmFirst: true })
      if (result.registered.length !== 1 || !order.invoiceNo) throw new Error(JSON.stringify(result))
      return expectSeen(demo, lineOf(order), '배송중')
    },
  },
  {
    name: 'st11-claim-handled',
    async run(demo) {
      const { orders, office } = demo.standIns.st11
      const order = await newOrder(demo, orders, ({ productOrderNo }) =>
        office.events.get('buyer-cancels')?.run({ productOrderNo }),
      )
      // This is the line's name and not the order's own productOrderNo, which the event above
      // takes. Order number 100 gives 100-1.
      const { productOrderNo } = lineOf(order)
      const result = await act<CancelApprovalResult>(demo, 'approveCancel', [productOrderNo])
      if (result.approved.length !== 1) throw new Error(JSON.stringify(result))
      return expectSeen(demo, lineOf(order), '취소완료')
    },
  },
  {
    name: 'st11-products-deleted',
    async run(demo) {
      const { application, standIns } = demo
      // The list is looked up anew at each call, so the check after the deletion sees the current
      // one.
      const onSale = () => standIns.st11.products.get(sellerNo) ?? []
      const [some] = onSale()
      // This also makes sure that the seller has a stored list. Without one, the push below would
      // go into an empty array that nobody keeps.
      if (some === undefined) throw new Error('The shop sells nothing')
      // The three copies differ from a real product only in their number and seller code, which
      // run from QV_W0NEVR1 to QV_W0NEVR3.
      const unsold = [1, 2, 3].map((prdNo) => ({ ...some, prdNo, sellerPrdCd: `QV_W0NEVR${prdNo}` }))
      onSale().push(...unsold)
      await collectStore(demo)
      const store = JSON.stringify(storeId)
      // The limit of 100 lies well above the three added products, so it does not decide how many
      // go.
      await ask(application, `actions.deleteProducts(${store}, { count: 100, order: 'oldest' })`)
      const progress = () => ask<DeletionProgress>(application, `productDeletion.get(${store})`)
      // The deletion reports its progress separately, so its state is asked for until it is no
      // longer running.
      await until(async () => (await progress()).state !== 'running', 'the deletion ends')
      const left = onSale().filter(({ prdNo }) => unsold.some((product) => product.prdNo === prdNo))
      const { deleted, error } = await progress()
      // All others have sold.
      if (deleted !== unsold.length || left.length > 0) throw new Error(error ?? `${deleted} are gone`)
      return deleted
    },
  },
]
