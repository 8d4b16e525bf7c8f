import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DeletionProgress } from '../../../shared/products/keeping/deletion-record'
import { productIdFromSellerCode } from '../../../shared/products/seller-code'
import { stores } from '../../../stand-ins/seed'
import { statusOf } from '../../../stand-ins/smartstore/products/product'
import { ask } from '../ask'
import { openPage, press, sees } from '../page-actions'
import type { Demo, Step } from './step'

/** Its account was logged in by an earlier step. */
const [living] = stores
/** What the page proposes. */
const COUNT = 10

/** The numbers of the products that the application knows to be in the store. */
function knownProducts({ application }: Demo): string[] {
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
      if (known.size !== ours.length || missing.length > 0) {
        throw new Error(`${known.size} of ${ours.length} products, ${missing.length} are missing`)
      }
      return known.size
    },
  },
  {
    name: 'products-deleted',
    async run(demo) {
      const { application, picture } = demo
      const before = new Set(deletedIn(demo))
      await openPage(application, '상품관리')
      await press(application, living.title)
      await press(application, `${COUNT}개 삭제`)
      await press(application, '상품 삭제')
      // What was deleted before stands there until it begins.
      await sees(application, `삭제 ${COUNT}개 · 실패 0개`)
      await picture('products-deleted')
      const storeId = JSON.stringify(living.storeId)
      const { result } = await ask<DeletionProgress>(application, `productDeletion.get(${storeId})`)
      const gone = deletedIn(demo).filter((product) => !before.has(product))
      if (gone.length !== COUNT || gone.some(({ id }) => !result?.deleted.includes(String(id)))) {
        throw new Error(`${gone.length} of ${COUNT} are gone: ${JSON.stringify(result)}`)
      }
      if (gone.some(({ sales }) => sales > 0)) throw new Error('A product that has sold is gone')
      const known = new Set(knownProducts(demo))
      if (gone.some(({ channelNo }) => known.has(String(channelNo)))) {
        throw new Error('The application still lists what it has deleted')
      }
      return gone.length
    },
  },
]
