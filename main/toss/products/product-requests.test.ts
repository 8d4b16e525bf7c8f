import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { Product } from '../../../stand-ins/toss/products/product'
import { tossSetup, tossStores } from '../../../tools/testing/toss-setup'
import type { TossPage } from '../center/toss-page'
import {
  countTossProducts,
  deleteAndConfirm,
  deleteProducts,
  fetchTossTemplate,
  findByCodes,
  findByIds,
  getProduct,
  setHidden,
  updateProduct,
} from './product-requests'
import { productUpdateBody } from './update-body'

const [{ storeId, toss }] = tossStores
const { merchantId } = toss
const LIST = 'GET /api-public/v2/shopping-internal/product-items/grouped-by-products'
const DETAIL = 'GET /api-public/v2/shopping-internal/products/:id'
const DELETE = 'POST /api-public/v2/shopping-internal/products/delete/by-product-ids'
let setup: Awaited<ReturnType<typeof tossSetup>>

beforeAll(async () => {
  setup = await tossSetup()
})
afterAll(() => setup.close())
afterEach(() => {
  setup.api.clearFailures()
  setup.api.forgetCalls()
  setup.products.deleteMs = 150_000
})

const work = <Result>(task: (page: TossPage) => Promise<Result>) =>
  setup.access.products.work(storeId, { label: 'test', priority: 'product' }, task)

let count = 0
const stock = (code = `QV_TEST${++count}`): Product =>
  setup.products.add(merchantId, { code, name: '컵', price: 9900 })
const idOf = ({ id }: Product) => String(id)

test('products are found by their codes, whether the list names these or not', async () => {
  const products = Array.from({ length: 120 }, () => stock())
  const [twin, dead] = [stock('QV_TEST1'), stock()]
  const codes = [...products, dead].map(({ form }) => form.productManagementCode)
  dead.deletedAt = Date.now()
  const found = await work((page) => findByCodes(page, codes))
  expect(found.map(({ productId }) => productId).toSorted()).toEqual([...products, twin].map(idOf).toSorted())
  expect(found.every(({ productManagementCode }) => codes.includes(productManagementCode))).toBe(true)
  const searches = setup.api.calls(LIST).map(({ query }) => query.productManagementCodes?.split(',').length)
  expect(searches).toEqual([50, 50, 50, 21])
  setup.api.forgetCalls()
  expect(await work((page) => findByCodes(page, []))).toEqual([])
  expect(setup.api.calls()).toEqual([])
})

test('a list without an end, and a number that is none, are failures', async () => {
  const row = { productId: 1, productManagementCode: 'x', summaryStatus: {} }
  const answer = (paging: object) => ({ body: { resultType: 'SUCCESS', success: { items: [row], paging } } })
  setup.api.fail(LIST, answer({ nextCursor: 7 }))
  await expect(work((page) => findByCodes(page, ['x']))).rejects.toThrow(
    '토스 상품 다음 페이지가 반복되었습니다.',
  )
  for (const totalCount of [undefined, -1, 2.5, 2 ** 53, '5']) {
    setup.api.clearFailures()
    setup.api.fail(LIST, answer({ totalCount }))
    await expect(work(countTossProducts)).rejects.toThrow('토스 상품 수를 확인하지 못했습니다.')
  }
})

test('deletes in batches, and says what has become of a product', async () => {
  const products = Array.from({ length: 250 }, () => stock())
  await work((page) => deleteProducts(page, products.map(idOf)))
  expect(setup.api.calls(DELETE).map(({ body }) => body.productIds.length)).toEqual([100, 100, 50])

  const [product, frozen] = [stock(), stock()]
  frozen.isFrozen = true
  expect(await work((page) => deleteAndConfirm(page, idOf(product)))).toBe('leaving')
  expect(await work((page) => findByIds(page, [idOf(product)]))).toHaveLength(1)
  setup.products.deleteMs = 0
  expect(await work((page) => deleteAndConfirm(page, idOf(product)))).toBe('gone')
  // An empty list is no proof.
  setup.api.fail(LIST, { body: { resultType: 'SUCCESS', success: { items: [], paging: {} } } })
  expect(await work((page) => deleteAndConfirm(page, idOf(frozen)))).toBe('kept')
})

test('a product goes back as it came, with its own pictures only', async () => {
  const product = stock()
  const save = async () => {
    const detail = await work((page) => getProduct(page, idOf(product)))
    await work((page) => updateProduct(page, idOf(product), productUpdateBody(detail)))
    return detail
  }
  const before = await save()
  expect(await save()).toEqual(before)
  expect(product.thumbnails.map(({ source }) => source)).toEqual(['SELLER', 'CROP'])

  const [own, crop] = before.productThumbnails
  const many = Array.from({ length: 12 }, (_, id) => ({ id, url: '', source: 'SELLER' }))
  const copy = { ...crop!, source: 'SELLER' }
  const bodyWith = (productThumbnails: typeof before.productThumbnails) =>
    productUpdateBody({ ...before, productThumbnails }).productThumbnails
  expect(bodyWith([copy, crop!, own!, { url: ' ', source: '' }])).toEqual([
    { productThumbnailImageId: own?.id, productThumbnailIndex: 0, productThumbnailUrl: own?.url },
  ])
  expect(bodyWith(many).map(({ productThumbnailIndex }) => productThumbnailIndex)).toEqual([
    0, 1, 2, 3, 4, 5, 6, 7, 8, 9,
  ])
  expect(() => bodyWith([crop!])).toThrow(/다시 등록하세요 \(관리코드 QV_TEST\d+\)$/)
})

test('a product is taken off sale with all its items', async () => {
  const [product, inspected] = [stock(), stock()]
  inspected.inspection = 'IN_PROGRESS'
  expect(await work((page) => setHidden(page, { productIds: [idOf(product)] }, true))).toBe(true)
  expect([product.form.isHide, product.items.every(({ isHide }) => isHide)]).toEqual([false, true])
  expect(await work((page) => setHidden(page, { productIds: [idOf(inspected)] }, true))).toBe(false)
})

test('the option fields of a category come with their types', async () => {
  const template = await work((page) => fetchTossTemplate(page, 90_101))
  expect(template.salesOptions.map(({ key }) => key)).toEqual(['색상', '수량'])
  setup.api.fail('GET /api-public/v2/shopping-internal/product-constraint-templates/:id', {
    change: (body) => {
      delete body.success.salesOptions[0].optionValueTemplate
    },
  })
  await expect(work((page) => fetchTossTemplate(page, 90_101))).rejects.toMatchObject({ cls: 'drift' })
})

test('what Toss no longer has is told apart from what it cannot tell', async () => {
  const product = stock()
  setup.api.fail(DETAIL, { times: 1, status: 500 })
  await expect(work((page) => deleteAndConfirm(page, idOf(product)))).rejects.toMatchObject({ status: 500 })
  setup.api.fail(DETAIL, { times: 1, body: { resultType: 'SUCCESS', success: {} } })
  await expect(work((page) => getProduct(page, idOf(product)))).rejects.toMatchObject({ cls: 'drift' })
})
