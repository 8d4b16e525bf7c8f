import { SECOND } from '../../../../shared/base/time'
import type { DeletionProgress } from '../../../../shared/products/keeping/deletion-record'
import { quotePrice } from '../../../../shared/products/sale-price'
import { sellerCode } from '../../../../shared/products/seller-code'
import { registeredGoods } from '../../../../stand-ins/new-goods'
import { tossStore } from '../../../../stand-ins/seed'
import { summaryOf } from '../../../../stand-ins/toss/products/product'
import { PATIENCE_MS, until } from '../../../until'
import { ask } from '../../ask'
import { collectStore } from '../order-steps'
import type { Demo, Step } from '../step'

const { storeId, toss } = tossStore
const { merchantId } = toss
const quoted = JSON.stringify(storeId)
/** Toss keeps what is deleted in its list for a while, and other work goes first. */
const DONE_MS = 3 * PATIENCE_MS
const COUNT = 10

/** A product that the shop sells, at the supplier and at Toss. */
function productAt({ standIns }: Demo, place: number) {
  const itemKey = registeredGoods[place]?.code ?? ''
  const [product] = standIns.toss.products.byCode(merchantId, sellerCode(itemKey))
  if (product === undefined) throw new Error(`The shop has no ${itemKey}`)
  return { itemKey, item: standIns.ownerclan.warehouse.item(itemKey), product }
}

/** What it costs in the shop now, and what the supplier's price makes of it. */
function pricesOf({ standIns }: Demo, { item, product }: ReturnType<typeof productAt>) {
  const store = standIns.backend.account.stores.find((known) => known.storeId === storeId)
  // Worked out from the supplier's price at the time of the call, so a caller that has just raised
  // it gets the new goal. It is compared with each item's regular sale price.
  const wanted = quotePrice(item.price, store?.priceRates).customerPrice
  return { wanted, asked: product.items.map(({ regularSalePrice }) => regularSalePrice) }
}

async function report({ application, standIns }: Demo, type: string, itemKey: string) {
  // Carries only the kind and the key, so the item must already be changed when the notice goes
  // out.
  standIns.backend.trigger('supplier-notice', { type, itemKey })
  await ask(application, 'notifications.refresh()')
}

/** An earlier step has logged the store in and read its orders. */
export const tossProductSteps: readonly Step[] = [
  {
    name: 'toss-caught-up',
    async run(demo) {
      const { application, standIns } = demo
      // Stays in force for the steps after this one, as nothing here sets it back.
      standIns.toss.products.deleteMs = 2 * SECOND
      // The catalog is read before the price changes, so what it holds is out of date by the time
      // the catch-up runs.
      await application.ask('work.run', { name: 'product catalog' })
      const missed = productAt(demo, 10)
      // No notice is sent for this, so only the catch-up can find the difference.
      missed.item.price += 3000
      const isDone = async () => {
        // Run anew at each poll, since a single run may come too early to finish the work.
        await application.ask('work.run', { name: 'toss catch-up' })
        const { wanted, asked } = pricesOf(demo, missed)
        return asked.every((price) => price === wanted)
      }
      await until(isDone, 'what was missed is made up for', DONE_MS)
      return `${missed.itemKey} ${pricesOf(demo, missed).wanted}`
    },
  },
  {
    name: 'toss-price-followed',
    async run(demo) {
      const changed = productAt(demo, 7)
      const [before] = pricesOf(demo, changed).asked
      changed.item.price += 2000
      await report(demo, 'product.price', changed.itemKey)
      // Taken after the price was raised, so the goal is fixed while the wait below compares the
      // shop with it.
      const { wanted } = pricesOf(demo, changed)
      const isDone = () => pricesOf(demo, changed).asked.every((price) => price === wanted)
      await until(isDone, 'the price follows', DONE_MS)
      return `${before} → ${wanted}`
    },
  },
  {
    name: 'toss-sold-out-handled',
    async run(demo) {
      const [fresh, sold] = [productAt(demo, 8), productAt(demo, 9)]
      const order = demo.standIns.toss.orders.addPaid(merchantId)
      // The new order is turned into one for this product by its seller code, while its other
      // goods fields stay. This makes the product one that has sold.
      order.goods = { ...order.goods, code: sellerCode(sold.itemKey) }
      // The application must know of the sale before the notices arrive, because that is what
      // separates hiding from deleting.
      await collectStore(demo, storeId)
      for (const { itemKey, item } of [fresh, sold]) {
        item.status = 'soldout'
        await report(demo, 'product.soldout', itemKey)
      }
      const isOff = () => sold.product.items.every(({ isHide }) => isHide)
      // The two outcomes are read from different marks: the unsold product gets a time of
      // deletion, while the sold one has its items hidden.
      const isDone = () => fresh.product.deletedAt !== undefined && isOff()
      await until(isDone, 'one is deleted, and the other is off sale', DONE_MS)
      return `deleted, ${summaryOf(sold.product).label}`
    },
  },
  {
    name: 'toss-products-deleted',
    async run(demo) {
      const { application, standIns } = demo
      // Kept from before the deletion, since deleted products may leave the shop's list. The marks
      // of deletion are then read from these same entries.
      const before = standIns.toss.products.of(merchantId)
      const request = JSON.stringify({ count: COUNT, order: 'oldest' })
      const begin = () => ask(application, `actions.deleteProducts(${quoted}, ${request})`)
      // A refused request counts as not yet begun, so the wait tries again instead of ending the
      // step with an error.
      const hasBegun = () =>
        begin().then(
          () => true,
          () => false,
        )
      // The last to-do of the step before may not have ended.
      await until(hasBegun, 'the deletion begins', DONE_MS)
      const progress = () => ask<DeletionProgress>(application, `productDeletion.get(${quoted})`)
      await until(async () => (await progress()).state !== 'running', 'the products are gone', DONE_MS)
      const { result, error } = await progress()
      const gone = before.filter(({ deletedAt }) => deletedAt !== undefined)
      // Both sides must agree: ten products carry a time of deletion in the shop, and the
      // application names each of them. It lists ids as text, hence the conversion.
      if (gone.length !== COUNT || gone.some(({ id }) => !result?.deleted.includes(String(id)))) {
        throw new Error(`${gone.length} of ${COUNT} are gone: ${error ?? JSON.stringify(result)}`)
      }
      // Orders and products meet in the seller code, so one set of codes from the orders is enough
      // to find a sold product among the deleted.
      const sold = new Set(standIns.toss.orders.of(merchantId).map(({ goods }) => goods.code))
      if (gone.some(({ form }) => sold.has(form.productManagementCode))) {
        throw new Error('A product that has sold is gone')
      }
      return gone.length
    },
  },
]
