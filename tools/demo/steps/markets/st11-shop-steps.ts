/*
 * Collects the orders of the 11번가 store, registers an invoice, approves a cancellation and deletes
 * goods that never sold. The first three steps hand their work to the helper that atStore makes
 * for this store, while the last talks to the application itself. It depends on collected orders,
 * because they decide which products may go.
 */
import type { DeletionProgress } from '../../../../shared/products/keeping/deletion-record'
import { st11Store } from '../../../../stand-ins/seed'
import { cancelList, statusCode } from '../../../../stand-ins/st11/order-rows'
import { until } from '../../../until'
import { ask } from '../../ask'
import { atStore } from '../../at-store'
import { collectStore } from '../order-steps'
import type { Step } from '../step'

const { storeId, st11 } = st11Store
const { sellerNo } = st11
const store = atStore({
  storeId,
  accountId: sellerNo,
  // Gives the shared helper this marketplace's orders and its office site under the names that it
  // expects.
  shopIn: ({ st11: { orders, office } }) => ({ orders, site: office }),
  // 11번가 names a line by its order and its place there. These buyers want one thing only.
  numberOf: ({ purchase }) => `${purchase.orderNo}-1`,
})

/** An earlier step has logged the store in. */
export const st11ShopSteps: readonly Step[] = [
  {
    name: 'st11-orders-collected',
    // An order counts if it has a status code or stands in a cancel list, since either is enough
    // to make it one to collect.
    run: (demo) =>
      store.collectAll(demo, (order) => statusCode(order) !== undefined || cancelList(order) !== undefined),
  },
  { name: 'st11-invoice-registered', run: store.registerInvoice },
  { name: 'st11-claim-handled', run: (demo) => store.approveCancellation(demo, '취소완료') },
  {
    name: 'st11-products-deleted',
    async run(demo) {
      const { application, standIns } = demo
      // Asks for the list at each call. The check for a first product also makes sure that the
      // push below reaches the kept list, and not the empty one that stands in for none.
      const onSale = () => standIns.st11.products.get(sellerNo) ?? []
      const [some] = onSale()
      if (some === undefined) throw new Error('The shop sells nothing')
      // Copies of a real product with their own numbers and codes, ending in 1 to 3, so that no
      // order names them.
      const unsold = [1, 2, 3].map((prdNo) => ({ ...some, prdNo, sellerPrdCd: `QV_W0NEVR${prdNo}` }))
      onSale().push(...unsold)
      await collectStore(demo, storeId)
      const named = JSON.stringify(storeId)
      // The limit of 100 is far above the three unsold products, so it cannot be what spares the
      // others.
      await ask(application, `actions.deleteProducts(${named}, { count: 100, order: 'oldest' })`)
      const progress = () => ask<DeletionProgress>(application, `productDeletion.get(${named})`)
      await until(async () => (await progress()).state !== 'running', 'the deletion ends')
      const left = onSale().filter(({ prdNo }) => unsold.some((product) => product.prdNo === prdNo))
      const { deleted, error } = await progress()
      // All others have sold.
      if (deleted !== unsold.length || left.length > 0) throw new Error(error ?? `${deleted} are gone`)
      return deleted
    },
  },
]
