import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AppSettings } from '../../../../shared/account/settings-record'
import { productIdFromSellerCode } from '../../../../shared/products/seller-code'
import type { RegisterPreview, RegistrationProgress } from '../../../../shared/products/registration-record'
import { makePrice } from '../../../../shared/products/sale-price'
import type { St11AddressBookView } from '../../../../shared/st11/address-book'
import { st11Store } from '../../../../stand-ins/seed'
import type { Product } from '../../../../stand-ins/st11/products'
import { PATIENCE_MS, until } from '../../../until'
import { ask } from '../../ask'
import { report } from '../follow-steps'
import { collectStore } from '../order-steps'
import { openPage, press, sees } from '../../page-actions'
import type { Demo, Step } from '../step'

const { storeId, st11 } = st11Store
const named = JSON.stringify(storeId)
/** More than one file takes. */
const REGISTERED = 24
const ADDED = 5
const DONE_MS = 3 * PATIENCE_MS
const UPDATE = 'PUT /product/hulk/v2/product/:id/update'

/** The products that the application has registered. */
const productsOf = ({ standIns }: Demo): Product[] =>
  (standIns.st11.products.get(st11.sellerNo) ?? []).filter(({ sellerPrdCd }) =>
    productIdFromSellerCode(sellerPrdCd),
  )

/** How many products the store has for the application: those that it has registered, once it has listed them. */
function countedProducts({ application, standIns }: Demo): number {
  // Once the store has been listed, this file in the application's data folder is the measure.
  // Before that, the count comes from the products at the marketplace in one of two states.
  const file = join(application.dataFolder, 'product-catalog', `${storeId}.json`)
  if (!existsSync(file)) {
    const all = standIns.st11.products.get(st11.sellerNo) ?? []
    return all.filter(({ selStatCd }) => ['103', '104'].includes(selStatCd)).length
  }
  const { items }: { items: Record<string, unknown[]> } = JSON.parse(readFileSync(file, 'utf8'))
  // The file keeps several lists under different names. Lists of two and three entries make five.
  return Object.values(items).flat().length
}

/** Whether buyers see the product as it should be, and not only as the form has left it. */
function isComplete({ standIns }: Demo, product: Product): boolean {
  const itemKey = productIdFromSellerCode(product.sellerPrdCd)
  const { selling, detailContent, option } = standIns.st11.details.of(product)
  const wanted = standIns.backend.pool.products.find(({ productId }) => productId === itemKey)
  // A single option is no choice for the buyer, so only two or more are expected as combinations.
  // A source with three options needs three, and one with a single option or none needs 0.
  const options = Array.isArray(wanted?.options) ? wanted.options.length : 0
  return (
    selling.periodCode === '3y' &&
    detailContent.detail.includes(wanted?.title) &&
    (option?.combination.items.length ?? 0) === (options > 1 ? options : 0)
  )
}

/** A registered product with options or without, and its state at the supplier. No store has sold it before. */
function productAt(demo: Demo, optYn: 'Y' | 'N') {
  // Takes the first match, so a later step that asks for the same kind gets the same product as
  // long as it is still listed.
  const product = productsOf(demo).find((one) => one.optYn === optYn && one.sellerPrdCd.startsWith('QV_WN'))
  const itemKey = productIdFromSellerCode(product?.sellerPrdCd)
  if (product === undefined || itemKey === undefined) throw new Error('The store has no such product')
  return { product, itemKey, item: demo.standIns.ownerclan.warehouse.item(itemKey) }
}

/** An earlier step has logged the store in. */
export const st11ProductSteps: readonly Step[] = [
  {
    name: 'st11-products-registered',
    async run(demo) {
      const { application, picture } = demo
      const { selection } = await ask<St11AddressBookView>(application, `stores.st11Addresses(${named})`)
      // Saves the selection just as it was read, so the registration has stored addresses to work
      // with.
      await ask(application, `stores.saveSt11Addresses(${named}, ${JSON.stringify(selection)})`)
      const preview = `actions.previewRandomProducts(${named}, { count: ${REGISTERED} })`
      const { candidates } = await ask<RegisterPreview>(application, preview)
      // Only the previewed candidates are registered, by their ids, so the preview must come
      // first.
      const codes = JSON.stringify(candidates.map(({ productId }) => productId))
      await ask(application, `actions.registerReviewedProducts(${named}, ${codes})`)
      const progress = () => ask<RegistrationProgress>(application, `productRegistration.get(${named})`)
      await until(async () => (await progress()).state !== 'running', 'the registration ends', DONE_MS)
      // Asked once more, since the wait only tells that the work has ended and not how.
      const { registered, error, result } = await progress()
      // Counts in the whole store, not only among the new ones. The step therefore needs a store
      // that holds no complete products of the application beforehand.
      const complete = productsOf(demo).filter((product) => isComplete(demo, product)).length
      if (registered !== REGISTERED || complete !== REGISTERED) {
        throw new Error(`${complete} of ${registered}: ${error ?? JSON.stringify(result)}`)
      }
      await openPage(application, '상품관리')
      // The tab also names the marketplace.
      await press(application, `${st11Store.title}11번가`)
      await sees(application, `${REGISTERED}개`)
      await picture('st11-products-registered')
      return complete
    },
  },
  {
    name: 'st11-price-followed',
    async run(demo) {
      const { standIns } = demo
      const { product, itemKey, item } = productAt(demo, 'N')
      // The price is looked up in the product's details at each call, so the wait sees a change as
      // soon as it is there.
      const priceOf = () => standIns.st11.details.of(product).sellPrice
      const before = priceOf()
      item.price += 2000
      const store = standIns.backend.account.stores.find((known) => known.storeId === storeId)
      const price = makePrice(item.price, store?.priceRates)
      await report(demo, 'product.price', itemKey)
      await until(() => priceOf() === price, 'the price follows', DONE_MS)
      // Taken after the price has arrived. The second notice brings the same price, so the number
      // of updates must not grow.
      const saves = standIns.st11.apis.calls(UPDATE).length
      await report(demo, 'product.price', itemKey)
      if (standIns.st11.apis.calls(UPDATE).length !== saves) throw new Error('It was saved again')
      return `${before} → ${price}`
    },
  },
  {
    name: 'st11-sold-out-handled',
    async run(demo) {
      // Only the collected orders prove that a product never sold.
      await collectStore(demo, storeId)
      const single = productAt(demo, 'N')
      const several = productAt(demo, 'Y')
      single.item.status = 'soldout'
      // Only the first option runs out, so the product must stay on sale with that option at 0,
      // unlike the single one, which is to disappear.
      const [option] = several.item.options
      if (option) option.quantity = 0
      await report(demo, 'product.soldout', single.itemKey)
      await report(demo, 'option.soldout', several.itemKey)
      const stockOf = () =>
        demo.standIns.st11.details.of(several.product).option.combination.items[0].quantity
      // Works by identity, because productsOf hands out the marketplace's own entries.
      const isGone = () => !productsOf(demo).includes(single.product)
      await until(() => isGone() && stockOf() === 0, 'one is deleted, the other lacks an option', DONE_MS)
      return `${single.itemKey}, ${several.itemKey}`
    },
  },
  {
    name: 'st11-auto-filled',
    async run(demo) {
      const { application } = demo
      const change = (settings: Partial<AppSettings>) =>
        ask(application, `app.setSettings(${JSON.stringify(settings)})`)
      const before = productsOf(demo)
      // The setting is a total, not a number to add. With 24 products in the store the goal is 29,
      // and a count that differs from the application's would add more or fewer than five.
      const count = countedProducts(demo) + ADDED
      await change({ autoFillStores: { [storeId]: { enabled: true, mode: 'count', count } } })
      const addedOnes = () => productsOf(demo).filter((product) => !before.includes(product))
      const isFilled = async () => {
        // It leaves the store alone while something else still works there.
        await application.ask('work.run', { name: 'auto-fill st11' })
        return addedOnes().length > 0
      }
      await until(isFilled, 'the store is filled up', DONE_MS)
      // Switched off before the result is checked, so that no later run fills the store further.
      await change({ autoFillStores: {} })
      const added = addedOnes()
      const complete = added.filter((product) => isComplete(demo, product)).length
      // One added product ends the wait, but exactly five must be there, and each of them
      // complete.
      if (added.length !== ADDED || complete !== ADDED) throw new Error(`${complete} of ${added.length}`)
      return complete
    },
  },
]
