/*
 * Plays changes at the supplier against goods that the store already sells, and checks how the
 * product at the center follows. A step picks its product through productAt, changes the
 * supplier's item in place, sends a notice through report and polls the center until the effect is
 * there. The steps use different places in registeredGoods, 0 to 4, so that one step's change does
 * not disturb another's product. A step fails by throwing, and otherwise returns a short text with
 * the outcome.
 */
import type { InboxSnapshot } from '../../../shared/notices/notice-record'
import { makePrice } from '../../../shared/products/sale-price'
import { sellerCode } from '../../../shared/products/seller-code'
import { registeredGoods } from '../../../stand-ins/new-goods'
import { stores } from '../../../stand-ins/seed'
import { stockOf, statusOf } from '../../../stand-ins/smartstore/products/product'
import { PATIENCE_MS, until } from '../../until'
import { ask } from '../ask'
import { sees } from '../page-actions'
import type { Demo, Step } from './step'

const [{ storeId, naverAccountId }] = stores
const SAVE = 'PATCH /api/products'
const READ = 'GET /api/products/:id'
/** The center is asked again and again, behind whatever else works there. */
const DONE_MS = 2 * PATIENCE_MS

/** A product that the store sells, at the supplier and in the center. */
function productAt({ standIns }: Demo, place: number) {
  const itemKey = registeredGoods[place]?.code ?? ''
  // The center knows the product by the seller code made from the supplier's key, so the key alone
  // would not find it. Of several matches the first is used.
  const [product] = standIns.smartstore.products.byCode(naverAccountId, sellerCode(itemKey))
  if (product === undefined) throw new Error(`The store has no ${itemKey}`)
  return { itemKey, item: standIns.ownerclan.warehouse.item(itemKey), product }
}

/** The supplier tells of a change, and the application looks for news. */
export async function report({ application, standIns }: Demo, type: string, itemKey: string) {
  // The notice names only the kind of change and the item, not the new price or stock. So the item
  // must be changed before this is called, and callers still wait for the effect afterwards.
  standIns.backend.trigger('supplier-notice', { type, itemKey })
  await ask(application, 'notifications.refresh()')
}

/**
 * The script runs inside its own function, so that `drawer` stays local and a second script in the
 * same page does not declare it twice.
 */
const inDrawer = (script: string) =>
  `(() => { const drawer = document.querySelector('.notification-centre'); ${script} })()`

export const followSteps: readonly Step[] = [
  {
    name: 'product-edited',
    async run(demo) {
      const { center } = demo.standIns.smartstore
      const { itemKey, item, product } = productAt(demo, 0)
      const [gone, other] = item.options
      if (gone === undefined || other === undefined) throw new Error(`${itemKey} has no options`)
      gone.quantity = 0
      // The copy keeps the other option's remaining fields under a new key and colour. It is added
      // at the end, so the option that ran out stays first, where isDone looks for it.
      item.options.push({ ...other, key: 99, optionAttributes: [{ name: '색상', value: '민트' }] })
      // Reads through the product at each call, so that a form replaced by a save is seen too.
      const rows = () => product.form.product.detailAttribute.optionInfo.optionCombinations ?? []
      // Both halves are needed: with three options at first, the center must reach four rows, and
      // the first of them must stand at 0.
      const isDone = () => rows().length === item.options.length && rows()[0]?.stockQuantity === 0
      await report(demo, 'option.changed', itemKey)
      await until(isDone, 'the options are as the supplier has them', DONE_MS)
      // Counted only once the first change has arrived. The second notice brings nothing new, so
      // the reads must grow while the saves stay as they are.
      const saves = center.calls(SAVE).length
      const reads = center.calls(READ).length
      await report(demo, 'option.changed', itemKey)
      // Without this wait the saves could be compared before the application had looked at the
      // product again.
      await until(() => center.calls(READ).length > reads, 'the product is compared again', DONE_MS)
      if (center.calls(SAVE).length !== saves) throw new Error('It was saved again without a change')
      return rows()
        .map(({ optionName1, stockQuantity }) => `${optionName1} ${stockQuantity}`)
        .join(', ')
    },
  },
  {
    name: 'price-followed',
    async run(demo) {
      const { itemKey, item, product } = productAt(demo, 1)
      const before = product.form.product.salePrice
      item.price += 2000
      const store = demo.standIns.backend.account.stores.find((known) => known.storeId === storeId)
      // The 2000 is added to the supplier's price, not to the sale price. The expected price comes
      // from the store's own rates, so it may rise by another amount.
      const price = makePrice(item.price, store?.priceRates)
      await report(demo, 'product.price', itemKey)
      await until(() => product.form.product.salePrice === price, 'the price follows', DONE_MS)
      return `${before} → ${price}`
    },
  },
  {
    name: 'sold-out-handled',
    async run(demo) {
      const [fresh, sold] = [productAt(demo, 2), productAt(demo, 4)]
      // The sales decide the outcome: the product without any is to be deleted, while this one is
      // to stay with a stock of 0.
      sold.product.sales = 3
      for (const { itemKey, item } of [fresh, sold]) {
        item.status = 'soldout'
        await report(demo, 'product.soldout', itemKey)
      }
      const isDone = () => statusOf(fresh.product) === 'DELETE' && stockOf(sold.product.form) === 0
      await until(isDone, 'one is deleted, and the other is off sale', DONE_MS)
      return `${statusOf(fresh.product)}, ${statusOf(sold.product)}`
    },
  },
  {
    name: 'refused-product-stopped',
    async run(demo) {
      const { application, picture } = demo
      const { itemKey, item, product } = productAt(demo, 3)
      // Set before the notice, so that the application meets the trouble while it handles this
      // very change. The expected end is then a stopped sale and a to-do, not just an option at 0.
      product.trouble = 'outdated'
      const [gone] = item.options
      if (gone === undefined) throw new Error(`${itemKey} has no options`)
      gone.quantity = 0
      await report(demo, 'option.soldout', itemKey)
      await until(() => statusOf(product) === 'SUSPENSION', 'its sale is stopped', DONE_MS)
      // Looks for the item's key anywhere in the payload, so it does not depend on the payload's
      // shape. It returns the task itself, which serves as the condition here and gives the id
      // further down.
      const isAboutIt = async () => {
        const { tasks } = await ask<InboxSnapshot>(application, 'notifications.get()')
        return tasks.find(({ notification }) => JSON.stringify(notification.payload).includes(itemKey))
      }
      await until(isAboutIt, 'it is a to-do')
      await application.ask('page.emit', { space: 'notifications', name: 'onOpen' })
      await sees(application, '센터에서 처리')
      // The card may lie outside the visible part of the drawer, so it is scrolled into view
      // before the picture is taken.
      await application.page(
        inDrawer(`[...drawer.querySelectorAll('.attention-card')]
        .find((card) => card.innerText.includes('센터에서 처리')).scrollIntoView()`),
      )
      await picture('refused-product-stopped')
      await application.page(inDrawer(`drawer.querySelector('header button:last-child').click()`))
      const taskId = (await isAboutIt())?.taskId
      await ask(application, `notifications.open(${JSON.stringify(taskId)}, ${JSON.stringify(storeId)})`)
      const windows = await application.ask('market.windows')
      // Only the end of the address is compared, so the check does not depend on the center's
      // host.
      const page = `/products/edit/${product.id}`
      if (!windows.some(({ url }) => url.endsWith(page))) throw new Error(`No window shows ${page}`)
      await ask(application, `notifications.done(${JSON.stringify(taskId)})`)
      return page
    },
  },
]
