import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { HOUR, MINUTE, SECOND } from '../../../shared/base/time'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import type { RegistrationRequest } from '../../../shared/products/registration-record'
import { sellerCode } from '../../../shared/products/seller-code'
import type { Failure } from '../../../stand-ins/server'
import { tossStore } from '../../../stand-ins/seed'
import { someTossStore, testRegistration, tossPoolOf } from '../../../tools/testing/toss-registration'
import { tossSetup } from '../../../tools/testing/toss-setup'
import { systemClock } from '../../base/clock'
import { recordedLog } from '../../diagnostics/recorded-log'
import { FakeCatalog } from '../../market/products/fake-catalog'
import { fakePreview, fakeRun, poolWith } from '../../market/products/registration/fake-run'
import { DailyCounts } from '../../market/products/registration/limits'
import { refusal, type RegistrationRun } from '../../market/products/registration/registration'
import { MarketLaneTimeoutError } from '../../market/traffic/lane'
import { SoldHistories } from '../../market/orders/sold-history'
import { makeTossRegistration } from './make-registration'
import { TrackedProducts } from './tracked-products'

const { storeId, toss } = tossStore
const { merchantId } = toss
const CREATE = 'POST /api-public/v2/shopping-internal/products'
const CATEGORIES = '/api-public/v1/shopping-internal/products/categories'
const LIST = 'GET /api-public/v2/shopping-internal/product-items/grouped-by-products'

let setup: Awaited<ReturnType<typeof tossSetup>>
let folder: string
let now: number
let catalog: FakeCatalog
let parts: ReturnType<typeof testRegistration>

beforeAll(async () => {
  setup = await tossSetup()
})
afterAll(() => setup.close())
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'toss-registration-'))
  now = Date.now()
  catalog = new FakeCatalog()
  parts = testRegistration()
  parts.api.products = tossPoolOf(3)
  setup.api.clearFailures()
  setup.api.forgetCalls()
  setup.products.appearMs = 0
  setup.registration.mostPerMinute = 1000
  return () => {
    for (const { form, ...product } of setup.products.of(merchantId)) {
      if (form.productManagementCode.startsWith('QV_W0000')) setup.products.forget(merchantId, product.id)
    }
    rmSync(folder, { recursive: true })
  }
})

/** As after a start of the application. */
function opened({ quick = true } = {}) {
  const file = (name: string) => join(folder, name)
  const clock = {
    ...systemClock,
    now: () => now,
    sleep: async (ms: number) => {
      now += ms
    },
  }
  const tracked = new TrackedProducts({ clock, file })
  const sold = new SoldHistories({ clock, folder: file('sold') })
  const { governor, http, access: center } = setup
  const options = { clock, file, governor, http, center, tracked, sold, catalog, orders: () => [], ...parts }
  return { tracked, ...makeTossRegistration({ ...options, quick }) }
}

const runOf = (request: RegistrationRequest, more: Partial<RegistrationRun> = {}) =>
  fakeRun(
    { storeId, store: someTossStore, request, ...more },
    poolWith(() => parts.api.products),
  )

async function register(request: RegistrationRequest, app = opened(), more: Partial<RegistrationRun> = {}) {
  const run = runOf(request, more)
  await app.products.registration.register(run)
  return run.result
}

const listed = (itemKey: string) => setup.products.byCode(merchantId, sellerCode(itemKey))

test('products of the pool stand at Toss, in a category with their options, and are followed', async () => {
  const app = opened()
  const { registered, failed, excluded } = await register({ count: 2 }, app)
  expect([failed, excluded]).toEqual([[], []])
  expect(registered.map(({ productId }) => productId)).toEqual(['W000001', 'W000002'])
  const [product] = listed('W000001')
  // The center has proposed it.
  expect(product?.form.leafCategoryId).toBe(90101)
  expect(registered[0]).toMatchObject({ originProductNo: String(product?.id) })
  expect(app.tracked.pending(storeId)).toEqual([])
  expect(app.tracked.inspected(storeId)).toHaveLength(2)
  expect(catalog.lookup(storeId, 'W000001')).toMatchObject([{ id: String(product?.id) }])

  expect((await register({ ids: ['W000001', 'W000003', 'W000003'] }, app)).excluded).toEqual([
    { productId: 'W000001', productName: expect.any(String), reason: '이미 등록된 상품입니다.' },
  ])
  expect(listed('W000001')).toHaveLength(1)
})

const titled = (title: string, more: Partial<PreparedProduct> = {}) => {
  parts.api.products = tossPoolOf(1, { title, titleWords: undefined, tags: [], ...more })
  return register({ count: 1 })
}

test.each<[string, number | null, number | string]>([
  ['has moved', 90501, 90502],
  ['is for books', 90601, '도서 카테고리는 도서정가제(할인율 제한) 때문에 토스에 등록하지 않습니다'],
  ['is for adults', 90602, '성인 전용 토스 카테고리 상품은 등록할 수 없습니다'],
  // The language model chooses another one among those like that of the product's own path.
  ['is not proposed', null, 90102],
])('a category that %s', async (_, proposed, expected) => {
  setup.registration.proposals.set('상품', proposed)
  parts.api.answer = () => ({ categoryId: 90102 })
  const { excluded } = await titled('상품')
  setup.registration.proposals.clear()
  const outcome = excluded[0]?.reason ?? listed('W000001')[0]?.form.leafCategoryId
  expect(outcome).toBe(expected)
})

test('words that Toss does not allow are left out, or the product', async () => {
  await titled('BEST 캠핑 코펠 최저가 보장', { tags: ['캠핑컵', '최저가컵'] })
  expect(listed('W000001')[0]?.form).toMatchObject({ productName: '캠핑 코펠 보장', searchTags: ['캠핑컵'] })
  setup.products.forget(merchantId, listed('W000001')[0]!.id)
  expect((await titled('최저가')).excluded).toMatchObject([
    { reason: '토스 상품명에 금칙어가 포함되어 있습니다' },
  ])
})

test('90 seconds lie between two products, in which other work has them', async () => {
  const pauses: number[] = []
  const idle = async (until = 0) => {
    pauses.push(until - now)
    now = Math.max(now, until)
  }
  const slow = opened({ quick: false })
  await register({ count: 3 }, slow, { idle })
  expect(pauses).toHaveLength(2)
  expect(Math.min(...pauses)).toBeGreaterThan(60 * SECOND)
  expect(Math.max(...pauses)).toBeLessThanOrEqual(90 * SECOND)
  // Somebody sets the clock back.
  now -= HOUR
  parts.api.products = tossPoolOf(5)
  await register({ ids: ['W000004'] }, slow, { idle })
  expect(pauses.slice(2)).toEqual([90 * SECOND])
  // Filling a store lends them even where nothing has to be waited for.
  pauses.length = 0
  await register({ ids: ['W000005'] }, opened(), { idle, options: { automatic: true } })
  expect(pauses).toHaveLength(1)
})

test('products that an inspection finds in the list during a long run count as registered', async () => {
  const idle = async () => {
    now += 31 * MINUTE
  }
  const result = await register({ count: 3 }, opened(), { idle, options: { automatic: true } })
  expect(result.registered.map(({ productId }) => productId)).toEqual(['W000001', 'W000002', 'W000003'])
  expect(result.unconfirmed).toBeUndefined()
})

test('three products in a row that fail for no fault of theirs end the run', async () => {
  parts.api.products = tossPoolOf(6)
  setup.api.fail('GET /api-public/v2/shopping-internal/product-constraint-templates/*', {
    body: { resultType: 'SUCCESS', success: {} },
  })
  const { stopped, excluded } = await register({ count: 6 })
  expect([excluded.length, stopped]).toEqual([3, expect.stringContaining('옵션 양식')])
})

test.each<[string, Failure]>([
  ['the connection breaks', { carriedOut: true, ending: 'dropped' }],
  ['Toss is out of order', { carriedOut: true, status: 500 }],
  ['the answer is empty', { carriedOut: true, status: 200, body: '' }],
])('a product is found again when %s', async (_, failure) => {
  setup.api.fail(CREATE, { ...failure, times: 1 })
  const { registered } = await register({ count: 1 })
  expect(registered).toHaveLength(1)
  expect(listed('W000001')).toHaveLength(1)
})

test('a product that never came into being is tried again only after two days', async () => {
  setup.api.fail(CREATE, { ending: 'dropped', times: 1 })
  const first = opened()
  expect(await register({ count: 1 }, first)).toMatchObject({ registered: [], unconfirmed: 1 })
  expect((await register({ ids: ['W000001'] })).excluded).toMatchObject([
    { reason: expect.stringContaining('등록 확인 대기 중') },
  ])
  now += 48 * HOUR
  // A list without anything proves nothing.
  const empty = { resultType: 'SUCCESS', success: { items: [], paging: { totalCount: 0 } } }
  catalog.add(storeId, 'W999999', { id: '1', channelNos: ['1'] })
  const repaired = setup.api.fail(LIST, { body: empty })
  expect((await register({ ids: ['W000001'] })).excluded).toHaveLength(1)
  repaired()
  expect((await register({ ids: ['W000001'] })).registered).toHaveLength(1)
})

test('a product that the list lacks is not registered again while it stands', async () => {
  expect((await register({ count: 1 })).registered).toHaveLength(1)
  const body = { resultType: 'SUCCESS', success: { items: [], paging: { totalCount: 0 } } }
  const end = setup.api.fail(LIST, { body })
  await expect(register({ ids: ['W000002'] })).rejects.toMatchObject({ code: 'PRODUCTS_UNLISTED' })
  end()
  setup.api.fail(LIST, { when: ({ query }) => query.productManagementCodes !== undefined, body })
  expect((await register({ ids: ['W000001'] })).excluded).toMatchObject([
    { reason: '이미 등록된 상품입니다.' },
  ])
  expect(listed('W000001')).toHaveLength(1)
  // Somebody has deleted it, and the catalog does not know yet.
  setup.products.forget(merchantId, listed('W000001')[0]!.id)
  expect(await register({ ids: ['W000001'] })).toMatchObject({ excluded: [], unconfirmed: 1 })
})

test('a product that appears late is confirmed after a restart', async () => {
  setup.products.appearMs = HOUR
  expect(await register({ count: 2 })).toMatchObject({ registered: [], unconfirmed: 2 })
  for (const itemKey of ['W000001', 'W000002']) listed(itemKey)[0]!.listedAt = 0
  const { tracked, products } = opened()
  products.registration.afterwards(storeId)
  await expect.poll(() => tracked.pending(storeId)).toEqual([])
  expect(tracked.inspected(storeId)).toMatchObject([{ productId: 'W000001', corrections: 0 }, {}])
})

test.each<[string, Failure]>([
  ['429', { status: 429 }],
  ['403', { status: 403 }],
  [
    'TEMPORARY_ERROR',
    { body: { resultType: 'FAIL', error: { errorCode: 'TEMPORARY_ERROR', reason: '잠시 후' } } },
  ],
  ['500 with it', { status: 500, body: { resultType: 'FAIL', error: { errorCode: 'TEMPORARY_ERROR' } } }],
])('the store rests when Toss wants no more products: %s', async (_, failure) => {
  setup.api.fail(CREATE, failure)
  const app = opened()
  const { stopped, failed } = await register({ count: 3 }, app)
  setup.governor.clearCooldown('toss', 'test')
  expect([stopped, failed]).toEqual(['토스 등록 요청이 몰려 30분 쉬었다가 이어서 등록합니다.', []])
  expect(setup.api.calls(CREATE)).toHaveLength(1)
  expect([app.tracked.pending(storeId), app.products.registration.allowance(storeId)]).toEqual([[], 700])
  const { closed, rests } = opened().products.registration
  expect(closed(storeId)).toMatchObject({
    message: '토스가 등록을 일시 제한했습니다. 잠시 후 다시 시도하세요.',
  })
  expect(rests.isOn(storeId)).toBe(true)
  now += 30 * MINUTE
  expect(closed(storeId)).toBeUndefined()
})

test('a pause of all requests fails no product', async () => {
  const app = opened()
  setup.api.fail(CREATE, { status: 400, body: { resultType: 'FAIL', error: { reason: '상품명' } }, times: 1 })
  vi.spyOn(setup.governor, 'yieldUnit').mockImplementationOnce(async () => {
    setup.governor.observe('toss', 429)
  })
  const result = await register({ count: 3 }, app)
  setup.governor.clearCooldown('toss', 'test')
  expect(result.failed).toMatchObject([{ productId: 'W000001', reason: '상품명' }])
  expect(result.stopped).toContain('30분')
  expect(app.tracked.pending(storeId)).toEqual([])
})

test('a store gets no more products while too many are on their way or inspected', async () => {
  const app = opened()
  const waiting = { categoryId: 1, registeredAt: now, corrections: 0 }
  for (let index = 0; index < 10; index++)
    app.tracked.addPending(storeId, { productId: `W1${index}`, ...waiting })
  expect((await register({ count: 1 }, app)).stopped).toContain('확인 대기 상품이 10개')
  for (let index = 0; index < 10; index++) app.tracked.removePending(storeId, `W1${index}`)

  const inspected = Array.from({ length: 31 }, (_, index) => {
    const wanted = { code: `QV_W9${index}`, name: '컵', price: 1000 }
    const product = setup.products.add(merchantId, wanted, { inspection: 'LLM_INSPECTION_IN_PROGRESS' })
    const tossProductId = String(product.id)
    app.tracked.follow(storeId, { ...waiting, productId: `W9${index}`, tossProductId })
    return product
  })
  expect((await register({ count: 1 }, app)).stopped).toBe(
    '토스 검수중 상품 31개 — 검수가 줄면 이어서 등록합니다.',
  )
  expect(await app.products.filling.takesMore?.(storeId)).toBe(false)
  inspected[0]!.inspection = 'COMPLETE'
  expect((await register({ count: 1 }, app)).registered).toHaveLength(1)
  for (const { id } of inspected) setup.products.forget(merchantId, id)
})

test('products that had no turn are left to a later run', async () => {
  const app = opened()
  const { products } = setup.access
  const work = products.work.bind(products)
  const noTurn = vi.spyOn(products, 'work').mockImplementation((store, job, task) => {
    if (job.label === '상품 등록') throw new MarketLaneTimeoutError('toss', job.label, '상품 삭제', 600_000)
    return work(store, job, task)
  })
  const result = await register({ count: 3 }, app)
  noTurn.mockRestore()
  expect([result.failed, result.excluded, result.stopped]).toEqual([[], [], expect.stringContaining('10분')])
})

test('a run that may not go on ends before the product is sent', async () => {
  const guard = () => {
    throw refusal('자동 등록을 일시 중지했습니다.')
  }
  await expect(register({ count: 2 }, opened(), { guard })).rejects.toThrow('일시 중지')
  expect(setup.api.calls(CREATE)).toEqual([])
})

test('a run ends when corrections have used up what Toss bears in a day', async () => {
  const app = opened()
  const daily = new DailyCounts({
    clock: { now: () => now },
    folder: join(folder, 'toss-registration-daily'),
    limit: 700,
  })
  daily.record(storeId, 699)
  const LIMIT = expect.stringContaining('등록 상한(700개)')
  expect(await register({ count: 3 }, app)).toMatchObject({ registered: [{}], stopped: LIMIT })
  expect(app.products.registration.rests.isOn(storeId)).toBe(false)
})

test('a preview shows the category and changes nothing', async () => {
  parts.api.products = [
    ...tossPoolOf(1),
    ...tossPoolOf(2, { naver: { category: { id: '1' } }, options: [] }).slice(1),
  ]
  const { preview } = opened().products.registration
  const { candidates } = await preview(
    fakePreview(
      someTossStore,
      2,
      poolWith(() => parts.api.products),
    ),
  )
  expect(candidates.map(({ category }) => category)).toEqual([
    '스포츠/레져 > 캠핑 > 취사용품 > 컵',
    'AI 추천 예정',
  ])
  expect(listed('W000001')).toEqual([])
})

test.each<[string, string, Failure, Partial<PreparedProduct>, string]>([
  ['find no connection', `GET ${CATEGORIES}/*`, { ending: 'dropped' }, {}, '연결'],
  // Nobody else knows a category for them.
  [
    'get no category from Toss',
    `POST ${CATEGORIES}/inference`,
    { status: 500 },
    { naver: { category: { id: '1' } } },
    '응답하지 않습니다',
  ],
  [
    'lack a notice',
    'GET /api-public/v2/shopping-internal/notices',
    { body: { resultType: 'SUCCESS', success: { items: [] } } },
    {},
    '상품정보제공고시 항목',
  ],
])('three products in a row that %s end the run', async (_, route, failure, product, reason) => {
  recordedLog()
  parts.api.products = tossPoolOf(6, product)
  setup.api.fail(route, failure)
  const { stopped, excluded } = await register({ count: 6 })
  expect([excluded.length, stopped]).toEqual([3, expect.stringContaining(reason)])
})
