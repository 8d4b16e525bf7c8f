import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DeletionPlan, DeletionProgress } from '../../shared/products/deletion-record'
import { productIdFromSellerCode } from '../../shared/products/seller-code'
import { stores } from '../../stand-ins/seed'
import { statusOf } from '../../stand-ins/smartstore/products/product'
import { until } from '../until'
import { ask } from './ask'
import type { Demo, Step } from './steps'

/** Its account was logged in by an earlier step. */
const [living] = stores
const COUNT = 5

/** The numbers of the products that the application knows to be in the store. */
function knownProducts({ application }: Demo): string[] {
  // Read straight from the data folder, so the catalog must have been written before, or reading
  // throws. `items` holds lists of rows, which are flattened into one list of ids.
  const file = join(application.dataFolder, 'product-catalog', `${living.storeId}.json`)
  const { items }: { items: Record<string, { id: string }[]> } = JSON.parse(readFileSync(file, 'utf8'))
  return Object.values(items).flatMap((rows) => rows.map(({ id }) => id))
}

const productsOf = ({ standIns }: Demo) => standIns.smartstore.products.of(living.naverAccountId)

const deletedIn = (demo: Demo) => productsOf(demo).filter((product) => statusOf(product) === 'DELETE')

export const productSteps: readonly Step[] = [
  {
    name: 'products-listed',
    async run(demo) {
      await demo.application.ask('work.run', { name: 'product catalog' })
      const ours = productsOf(demo).filter(
        (product) => statusOf(product) !== 'DELETE' && productIdFromSellerCode(product.code),
      )
      const known = new Set(knownProducts(demo))
      const missing = ours.filter(({ channelNo }) => !known.has(String(channelNo)))
      // Both tests are needed. With 7 known and 6 in the store, none may be missing and yet one is
      // too many; with 6 and 6, one may be wrong in place of another.
      if (known.size !== ours.length || missing.length > 0) {
        throw new Error(`${known.size} of ${ours.length} products, ${missing.length} are missing`)
      }
      return known.size
    },
  },
  {
    name: 'products-deleted',
    async run(demo) {
      const { application } = demo
      const storeId = JSON.stringify(living.storeId)
      const request = `${storeId}, { count: ${COUNT}, order: 'oldest' }`
      // Holds the product objects themselves, to tell earlier deletions from new ones: with 3
      // deleted before and 8 after, 5 are gone through this step.
      const before = new Set(deletedIn(demo))
      // The preview gets the very request that the deletion gets, so its candidates are the
      // products that may disappear.
      const plan = await ask<DeletionPlan>(application, `actions.previewProductDeletion(${request})`)
      await ask(application, `actions.deleteProducts(${request})`)
      const progress = () => ask<DeletionProgress>(application, `productDeletion.get(${storeId})`)
      // A deletion that fails also stops running, so the end of the waiting says nothing about
      // success; the counts below decide.
      await until(async () => (await progress()).state !== 'running', 'the deletion ends')
      const { deleted, error } = await progress()
      const gone = deletedIn(demo).filter((product) => !before.has(product))
      const planned = new Set(plan.candidates.map(({ id }) => id))
      // The count that the application reports and the count at the marketplace must both be 5,
      // and each product gone must have been in the plan. Plans name products by `id`, the catalog
      // by `channelNo`, and both are compared as strings.
      if (deleted !== COUNT || gone.length !== COUNT || gone.some(({ id }) => !planned.has(String(id)))) {
        throw new Error(`${gone.length} of ${COUNT} are gone: ${error ?? JSON.stringify(await progress())}`)
      }
      if (gone.some(({ sales }) => sales > 0)) throw new Error('A product that has sold is gone')
      const known = new Set(knownProducts(demo))
      if (gone.some(({ channelNo }) => known.has(String(channelNo)))) {
        throw new Error('The application still lists what it has deleted')
      }
      return deleted
    },
  },
]
