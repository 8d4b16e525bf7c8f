import { afterAll, beforeEach, expect, test } from 'vitest'
import type { Product } from '../../../stand-ins/toss/products/product'
import { tossSetup, tossStores } from '../../../tools/testing/toss-setup'
import { FakeCatalog } from '../../market/products/fake-catalog'
import { TossAskedEdits } from './asked-edits'
import { tossWinnerCandidates } from './winner-candidates'

const [, { storeId, toss }] = tossStores
const { merchantId } = toss
const API = '/api-public/v2/shopping-internal'
const DETAIL = `GET ${API}/products/:id`
const UPDATE = `PUT ${API}/products/:id`
const PRICE = 'PUT /api-public/v1/shopping-promotion/merchant-admin/price-management/price'
const PRICES = 'GET /api-public/v3/shopping-internal/price-management/items'

let setup: Awaited<ReturnType<typeof tossSetup>>
let catalog: FakeCatalog
let edits: TossAskedEdits
let waits: number

beforeEach(async () => {
  await setup?.close()
  setup = await tossSetup()
  catalog = new FakeCatalog()
  waits = 0
  const sleep = async () => void (waits += 1)
  edits = new TossAskedEdits({ clock: { sleep }, center: setup.access, catalog })
})
afterAll(() => setup.close())

const CODE = 'W123456'
/** A product with two options that the catalog knows. */
function stock(itemKey = CODE, isListed = true): Product {
  const wanted = {
    code: `QV_${itemKey}`,
    name: '컵',
    price: 9000,
    originPrice: 12_000,
    colours: ['빨강', '파랑'],
  }
  const product = setup.products.add(merchantId, wanted)
  const id = String(product.id)
  if (isListed) catalog.add(storeId, itemKey, { id, channelNos: [id] })
  return product
}
const pricesOf = ({ items }: Product) => items.map(({ regularSalePrice }) => regularSalePrice)
const stocksOf = ({ items }: Product) => items.map(({ quantity }) => quantity)

test('prices are set without an inspection, for all products of the code', async () => {
  const [first, second] = [stock(), stock()]
  const lines = [
    { optionCode: '1', name: '빨강 / 1개', from: 9000, to: 8000, deliveryFee: 3000 },
    { optionCode: '2', name: '파랑 / 1개', from: 9000, to: 8500, deliveryFee: 3000 },
  ]
  const targets = [{ price: 8000 }, { optionCode: '2', price: 8500 }]
  const set = (options = {}) => edits.setPrices(storeId, ` qv_${CODE}`.toLowerCase(), targets, options)
  expect(await set({ dryRun: true })).toMatchObject({ state: 'planned', options: lines })
  expect(await set({ guard: () => '마진 부족' })).toMatchObject({ state: 'rejected', reason: '마진 부족' })
  expect(setup.api.calls(PRICE)).toEqual([])
  expect(await set()).toMatchObject({
    state: 'applied',
    centerProductId: String(first.id),
    options: lines,
  })
  expect([first, second].map(pricesOf)).toEqual([
    [8000, 8500],
    [8000, 8500],
  ])
  setup.api.forgetCalls()
  expect(await set()).toMatchObject({ state: 'applied' })
  expect([setup.api.calls().length, waits]).toEqual([2, 0])
})

test('one refusal keeps all products of the code as they are', async () => {
  const products = [stock(), stock()]
  products[1]!.items[0]!.originPrice = 9000
  expect(await edits.setPrices(storeId, CODE, [{ price: 9500 }])).toMatchObject({
    state: 'rejected',
    reason: '정가보다 높은 판매가는 가격관리로 바꿀 수 없음',
  })
  products[0]!.inspection = 'IN_PROGRESS'
  expect(await edits.soldOut(storeId, CODE)).toMatchObject({ state: 'rejected', zeroed: 0 })
  expect(
    products
      .map(pricesOf)
      .flat()
      .every((price) => price === 9000),
  ).toBe(true)
})

test('what Toss does not show after a while is a failure', async () => {
  stock().isFrozen = true
  await expect(edits.setPrices(storeId, CODE, [{ price: 8000 }])).rejects.toThrow(
    '반영을 확인하지 못했습니다',
  )
  expect([setup.api.calls(PRICE).length, waits]).toEqual([1, 2])
  await expect(edits.soldOut(storeId, CODE)).rejects.toThrow('재고가 0으로 저장되지 않았습니다')
})

test('a product goes off sale as a whole, or some of its options', async () => {
  const product = stock()
  const option = (key: string) => ({ key, attributes: [] })
  expect(await edits.soldOut(storeId, CODE, [])).toMatchObject({ state: 'applied', zeroed: 0 })
  expect(await edits.soldOut(storeId, CODE, [option('2'), option('7')])).toMatchObject({
    zeroed: 1,
    unmatched: ['7'],
  })
  expect(stocksOf(product)).toEqual([100, 0])
  expect(await edits.soldOut(storeId, CODE)).toMatchObject({ zeroed: 2, unmatched: [] })
  expect([stocksOf(product), product.items.some(({ isHide }) => isHide)]).toEqual([[0, 0], false])
})

test('a product that cannot be read again is not told as one that was not changed', async () => {
  const product = stock()
  setup.api.fail(DETAIL, { skip: 1, status: 503 })
  await expect(edits.soldOut(storeId, CODE)).rejects.toThrow('보냈지만')
  expect(stocksOf(product)).toEqual([0, 0])
})

test('a change whose answer was lost counts as made when the product shows it', async () => {
  const product = stock()
  const lost = { times: 1, carriedOut: true, ending: 'dropped' } as const
  setup.api.fail(PRICE, lost)
  expect(await edits.setPrices(storeId, CODE, [{ price: 8000 }])).toMatchObject({ state: 'applied' })
  setup.api.fail(UPDATE, lost)
  expect(await edits.soldOut(storeId, CODE)).toMatchObject({ state: 'applied', zeroed: 2 })
  expect([pricesOf(product), stocksOf(product)]).toEqual([
    [8000, 8000],
    [0, 0],
  ])
  setup.api.fail(PRICE, { times: 1, status: 502 })
  await expect(edits.setPrices(storeId, CODE, [{ price: 7000 }])).rejects.toMatchObject({ status: 502 })
})

test('products that are gone are forgotten, and those that still sell are not', async () => {
  const [gone, living] = [stock(), stock()]
  gone.deletedAt = 1
  expect(await edits.setPrices(storeId, CODE, [{ price: 8000 }])).toMatchObject({
    state: 'applied',
    centerProductId: String(living.id),
  })
  expect(catalog.lookup(storeId, CODE)).toMatchObject([{ id: String(living.id) }])
  living.deletedAt = 1
  // Registered on another computer.
  const other = stock(CODE, false)
  expect(await edits.soldOut(storeId, CODE)).toMatchObject({ centerProductId: String(other.id) })
  other.deletedAt = 1
  expect(await edits.soldOut(storeId, CODE)).toMatchObject({ state: 'not_found' })
  const later = stock(CODE, false)
  expect(catalog.lookup(storeId, CODE)).toBe('absent')
  expect(await edits.soldOut(storeId, CODE)).toMatchObject({ centerProductId: String(later.id) })
  setup.api.forgetCalls()
  expect(await edits.setPrices(storeId, 'x1', [])).toMatchObject({
    state: 'not_found',
    reason: '올바른 상품코드가 아닙니다: x1',
  })
  expect(setup.api.calls()).toEqual([])
})

const keyOf = (index: number) => `W${String(index).padStart(6, '0')}`

/** Products whose first items cost so much more than the winner's. */
const compete = (gaps: readonly number[]) =>
  gaps.map((gap, index) => {
    const product = stock(keyOf(index))
    setup.prices.winners.set(product.items[0]!.productItemId, 12_000 - gap)
    return product
  })
const winners = () =>
  tossWinnerCandidates({
    clock: Date,
    http: setup.http,
    governor: setup.governor,
    center: setup.access,
    catalog,
  })
const all = async (batch: readonly unknown[]) => batch.map(() => true)

test('the items with the smallest gap come first, with the price that would win', async () => {
  compete([500, 100, 300])
  const list = winners()
  const found = await list(storeId, 2, all)
  expect(found).toMatchObject({ itemWinnerEnabled: false, total: 3, scanned: 2 })
  expect(found.note).toBeUndefined()
  expect(found.candidates).toMatchObject([
    {
      productCode: keyOf(1),
      optionCode: '1',
      optionName: '빨강 / 1개',
      deliveryFee: 3000,
      winnerFinalPrice: 11_900,
      targetSalePrice: 8900,
      decreaseRate: 0.83,
    },
    { productCode: keyOf(2) },
  ])
  setup.prices.admitted = '*'
  expect(await list(storeId, 2, all)).toMatchObject({ itemWinnerEnabled: true, total: 3 })
  expect(setup.api.calls(PRICES).map(({ query }) => query.searchType)).toEqual([
    'NOT_WINNER',
    'NOT_ITEM_WINNER',
  ])
})

test('a question that stops after thirty looks is gone on with by the next one', async () => {
  compete(Array.from({ length: 40 }, (_, index) => index + 1))
  setup.assets.fail('GET /shopping-seller/featureToggles.json', { status: 404 })
  const list = winners()
  const onlyLast = async (batch: readonly { productCode: string }[]) =>
    batch.map(({ productCode }) => productCode === keyOf(35))
  const first = await list(storeId, 5, onlyLast)
  expect(first).toMatchObject({ scanned: 30, candidates: [], truncated: true })
  expect(first.note).toMatch(/^기능 플래그 확인 실패 \(HTTP 404\).* · 상품 상세 조회를 한 번에 30건까지만/)
  setup.api.forgetCalls()
  const second = await list(storeId, 5, onlyLast)
  expect(second).toMatchObject({ scanned: 40, candidates: [{ productCode: keyOf(35) }] })
  expect(setup.api.calls(DETAIL)).toHaveLength(10)
  expect(second.truncated).toBeUndefined()
})
