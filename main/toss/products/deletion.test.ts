import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { DAY, HOUR, MINUTE } from '../../../shared/base/time'
import type { OrderLine } from '../../../shared/orders/order-line'
import type { Product } from '../../../stand-ins/toss/products/product'
import { tossSetup, tossStores } from '../../../tools/testing/toss-setup'
import type { DeletePort, DeleteProductRow, MarketDeletion } from '../../market/products/deletion'
import type { SoldHistory } from '../../market/orders/sold-history'
import { tossDeletion } from './deletion'

const [, { storeId, toss }] = tossStores
const { merchantId } = toss
const API = '/api-public/v2/shopping-internal'
const DETAIL = `GET ${API}/products/:id`
const LIST = `GET ${API}/product-items/grouped-by-products`

let setup: Awaited<ReturnType<typeof tossSetup>>
let deletion: MarketDeletion
let history: SoldHistory
let orders: OrderLine[] = []

beforeAll(async () => {
  setup = await tossSetup()
  deletion = tossDeletion({
    clock: Date,
    center: setup.access,
    sold: { read: () => history },
    orders: () => orders,
    catalog: { lookup: () => undefined },
  })
})
afterAll(() => setup.close())
afterEach(() => {
  orders = []
  setup.api.clearFailures()
  setup.api.forgetCalls()
})

const ON_SALE = ['SALE', 'OUTOFSTOCK'] as const
let count = 0
/** A product that was registered so many days ago. */
function stock(days: number, more: Partial<Product> = {}, code = `QV_DEL${++count}`): Product {
  const createdAt = Date.now() - days * DAY
  history = {
    soldCodes: ['QV_SOLD'],
    coveredFrom: Date.now() - 100 * DAY,
    coveredTo: Date.now(),
    lastCollectedAt: Date.now(),
    lastCollectionOk: true,
  }
  const wanted = { code, name: '컵', price: 9900 }
  return setup.products.add(merchantId, wanted, { createdAt, listedAt: createdAt, ...more })
}
const idOf = ({ id }: Product) => String(id)

const step = <Result>(task: (port: DeletePort) => Promise<Result>, options = {}) =>
  deletion.withCenter(storeId, (center) => center.run(task), options)
const find = (products: readonly Product[], options = {}) =>
  step((port) => port.findByChannelNos(products.map(idOf)), options)
const verdicts = (rows: readonly DeleteProductRow[]) =>
  new Map(rows.map(({ id, saleCount, channelNos }) => [id, [saleCount, channelNos.length]]))

test('only what has certainly never sold may go', async () => {
  const [fresh, old, sold, inspected] = [stock(5), stock(300), stock(5, {}, 'QV_SOLD'), stock(5)]
  inspected.inspection = 'IN_PROGRESS'
  const gone = stock(5, { deletedAt: Date.now() })
  const all = [fresh, old, sold, inspected, gone]
  expect(verdicts(await find(all))).toEqual(
    new Map([
      [idOf(inspected), [0, 1]],
      [idOf(sold), [1, 1]],
      [idOf(old), [null, 0]],
      [idOf(fresh), [0, 1]],
    ]),
  )
  expect(verdicts(await find([inspected], { excludeInspecting: true }))).toEqual(
    new Map([[idOf(inspected), [0, 0]]]),
  )

  const line = { storeId, sellerProductCode: fresh.form.productManagementCode, productOrderStatus: 'PAYED' }
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- the rest of a line doesn't matter
  orders = [line as OrderLine]
  expect(verdicts(await find([fresh])).get(idOf(fresh))?.[0]).toBe(1)
  orders = []
  history.lastCollectedAt = Date.now() - 76 * MINUTE
  expect(verdicts(await find([fresh])).get(idOf(fresh))).toEqual([null, 0])
})

test('a page of the list costs one look at each of its products, and none at what has sold', async () => {
  for (let index = 0; index < 5; index++) stock(1, {}, 'QV_SOLD')
  const gone = stock(2, { deletedAt: Date.now() })
  await step(async (port) => {
    const { rows, total } = await port.products(ON_SALE, 0, 20)
    const products = setup.products.listed(merchantId, Date.now())
    expect(total).toBe(products.filter(({ inspection }) => inspection === 'COMPLETE').length)
    expect(rows.some(({ id }) => id === idOf(gone))).toBe(false)
    expect(rows.map(({ id }) => Number(id))).toEqual(
      rows.map(({ id }) => Number(id)).toSorted((a, b) => b - a),
    )
    // The list names the code of every fifth product.
    expect(setup.api.calls(DETAIL).length).toBeLessThan(20)
    setup.api.forgetCalls()
    expect((await port.products(ON_SALE, 0, 20)).rows).toEqual(rows)
    expect(setup.api.calls()).toEqual([])
  })
})

test('of products older than all known orders only a few are looked at', async () => {
  for (let index = 0; index < 100; index++) stock(9)
  const fresh = [stock(0), stock(0)]
  history.coveredFrom = Date.now() - HOUR
  await step(async (port) => {
    const { total } = await port.products(ON_SALE, 0, 1)
    const { rows } = await port.products(ON_SALE, 0, total)
    expect(rows.length).toBeGreaterThan(100)
    expect(rows.filter(({ saleCount }) => saleCount === 0).map(({ id }) => id)).toEqual(
      fresh.map(idOf).toReversed(),
    )
  })
  expect(setup.api.calls(DETAIL).length).toBeLessThan(15)
})

test('many products count as deleted when they have left the list, which takes a while, and few at once', async () => {
  const products = Array.from({ length: 11 }, () => stock(5))
  const ids = products.map(idOf)
  expect(await step((port) => port.progress())).toMatchObject({ completed: true, successIds: [] })
  expect(await step((port) => port.startDelete(ids))).toEqual({ status: 'STARTED' })
  expect(await step((port) => port.progress())).toMatchObject({ completed: false, successIds: [] })
  products[0]!.deletedAt = Date.now() - HOUR
  expect(await step((port) => port.progress())).toMatchObject({ completed: true, successIds: ids })
  expect(await find(products)).toEqual([])

  const [gone, kept] = [stock(5), stock(5, { isFrozen: true })]
  await step((port) => port.startDelete([idOf(gone), idOf(kept)]))
  expect(await step((port) => port.progress())).toMatchObject({ completed: false })
  kept.deletedAt = Date.now()
  expect(await step((port) => port.progress())).toMatchObject({ completed: true })
})

test('an empty answer does not mean that products are gone', async () => {
  const product = stock(5)
  setup.api.fail(LIST, { body: { resultType: 'SUCCESS', success: { items: [], paging: {} } } })
  await expect(find([product])).rejects.toMatchObject({ cls: 'upstream' })
})
