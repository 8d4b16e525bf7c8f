import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { hanaToss } from '../../../stand-ins/seed'
import { shopOf, success } from '../../../stand-ins/toss/envelope'
import { NO_CORS } from '../../../stand-ins/toss'
import { tossSetup, tossStores } from '../../../tools/testing/toss-setup'
import { configureDiagnostics } from '../../diagnostics/diag'
import type { TossCallOptions, TossPage } from './toss-page'

const [living, camping] = tossStores
const ACCOUNT = 'GET /api-public/v3/shopping-merchant/my-info-result'
const CONFIRM = 'PUT /api-public/v3/test/confirm'
let setup: Awaited<ReturnType<typeof tossSetup>>

beforeAll(async () => {
  setup = await tossSetup()
  setup.api.on('GET /api-public/v3/test/who', (asked) =>
    success([String(shopOf(asked).merchantId), asked.headers['x-merchant-user-id']]),
  )
  setup.api.on(CONFIRM, ({ body }) => success(body))
  setup.merchantApi.forgetCalls()
})
afterAll(() => setup.close())
afterEach(async () => {
  configureDiagnostics()
  for (const site of setup.sites) {
    site.clearFailures()
    site.forgetCalls()
  }
  setup.login.open = false
  setup.governor.clearCooldown('toss', 'test')
  expect([setup.accounts.queues.orders.lock.isBusy(), setup.accounts.queues.products.lock.isBusy()]).toEqual([
    false,
    false,
  ])
})

type Lane = 'orders' | 'products'
const work = <Result>(
  { storeId }: { storeId: string },
  task: (page: TossPage) => Promise<Result>,
  lane: Lane = 'orders',
) =>
  setup.access[lane].work(
    storeId,
    { label: '주문 수집', priority: lane === 'orders' ? 'order' : 'product' },
    task,
  )
const call = (path: string, options?: TossCallOptions) => work(living, (page) => page.call(path, options))
const who = (page: TossPage) => page.call('/v3/test/who')
const pageLoads = () => setup.center.calls('GET /').length

test('two shops of one account share its page, and each asks for itself', async () => {
  expect([await work(living, who), await work(camping, who)]).toEqual([
    [living.toss.merchantId, '88001'],
    [camping.toss.merchantId, '88001'],
  ])
  expect([pageLoads(), setup.merchantApi.calls(ACCOUNT).length]).toEqual([1, 1])
  const body = { text: '"; alert(1) //', ids: [1] }
  expect(await call('/v3/test/confirm', { method: 'PUT', body })).toEqual(body)
  expect(setup.api.calls(CONFIRM)).toHaveLength(1)
})

test('orders do not wait for a product job that has given way to them', async () => {
  const order: string[] = []
  let orders: Promise<unknown> = Promise.resolve()
  await work(
    living,
    async () => {
      orders = setup.governor.detached(() => work(camping, async () => void order.push('orders')))
      // It has joined the queue.
      await new Promise(setImmediate)
      await setup.governor.yieldUnit()
      order.push('products')
    },
    'products',
  )
  await orders
  expect(order).toEqual(['orders', 'products'])
})

test.each<{ failure: Parameters<typeof setup.api.fail>[1]; error: object }>([
  {
    failure: { status: 400, body: { resultType: 'FAIL', error: { errorCode: 'E1', reason: '이미 취소됨' } } },
    error: { message: '이미 취소됨', errorCode: 'E1', cls: 'business', request: 'PUT /v3/test/confirm' },
  },
  { failure: { status: 500 }, error: { message: 'HTTP 500', cls: 'upstream' } },
  { failure: { status: 403, body: '<p>no</p>' }, error: { status: 403, cls: 'unknown' } },
  {
    failure: { body: '<html>' },
    error: { message: '토스쇼핑 응답 형식이 변경되었습니다.', cls: 'drift' },
  },
  { failure: { status: 429 }, error: { status: 429, cls: 'upstream' } },
  {
    failure: { carriedOut: true, ending: 'dropped' },
    error: { code: 'CENTER_UNREACHABLE', message: '토스쇼핑 연결 실패: Failed to fetch', cls: 'network' },
  },
])('a request that fails tells why, and is sent once: $error', async ({ failure, error }) => {
  setup.api.fail(CONFIRM, failure)
  await expect(call('/v3/test/confirm?a=1', { method: 'PUT', body: {} })).rejects.toMatchObject(error)
  expect(setup.api.calls(CONFIRM)).toHaveLength(1)
})

test.each([{ status: 401 }, { status: 200 }])(
  'after an answer that nobody is logged in ($status) the next work asks for the account',
  async ({ status }) => {
    await call('/v3/test/who')
    setup.merchantApi.forgetCalls()
    const body = { resultType: 'FAIL', error: { errorCode: '401', reason: '로그인이 필요합니다.' } }
    setup.api.fail(CONFIRM, { times: 1, status, body })
    await expect(call('/v3/test/confirm', { method: 'PUT', body: {} })).rejects.toMatchObject({ cls: 'auth' })
    await call('/v3/test/who')
    expect(setup.merchantApi.calls(ACCOUNT)).toHaveLength(1)
  },
)

test('a path that could lead elsewhere is refused before anything is sent', async () => {
  for (const path of ['//evil.example/x', 'v3/test/who']) {
    await expect(call(path)).rejects.toThrow('허용되지 않은 토스쇼핑 API 경로입니다.')
  }
})

test('a block stops the next request, also one that the page itself cannot read', async () => {
  const block = { status: 403, body: 'error code: 1015' }
  setup.api.fail('* /*', block)
  await expect(call('/v3/test/who')).rejects.toMatchObject({ status: 403 })
  const sent = setup.api.calls('GET /api-public/v3/test/who').length
  await expect(call('/v3/test/who')).rejects.toMatchObject({ code: 'MARKET_COOLDOWN' })
  expect(setup.api.calls('GET /api-public/v3/test/who')).toHaveLength(sent)
  setup.governor.clearCooldown('toss', 'test')

  setup.api.clearFailures()
  await call('/v3/test/who')
  for (const site of [setup.api, setup.merchantApi]) site.fail('* /*', { ...block, headers: NO_CORS })
  await expect(call('/v3/test/who')).rejects.toMatchObject({ code: 'CENTER_UNREACHABLE' })
  await expect(call('/v3/test/who')).rejects.toMatchObject({ status: 403 })
  await expect(call('/v3/test/who')).rejects.toMatchObject({ code: 'MARKET_COOLDOWN' })
})

test('a store whose shop the account has lost is refused, and the others go on', async () => {
  const { shops } = setup.account(hanaToss.email)
  const [lost] = shops.splice(0, 1)
  setup.accounts.forgetCheck(setup.slot)
  await expect(work(living, who)).rejects.toMatchObject({ state: 'wrong-account' })
  expect(await work(camping, who)).toEqual([camping.toss.merchantId, '88001'])
  shops.unshift(lost!)
  setup.accounts.forgetCheck(setup.slot)
})

test('one short list of shops takes no store from its login', async () => {
  setup.accounts.forgetCheck(setup.slot)
  const shorten = ({ success }: { success: { merchantMappingInfo: object[] } }) => {
    success.merchantMappingInfo = []
  }
  setup.merchantApi.fail('* /*', { times: 1, change: shorten })
  expect(await work(living, who)).toEqual([living.toss.merchantId, '88001'])
})

test('an answer from before a login says nothing about it', async () => {
  setup.logOut(hanaToss.email)
  setup.accounts.forgetCheck(setup.slot)
  setup.merchantApi.fail(ACCOUNT, { times: 1, delayMs: 500 })
  const late = setup.accounts.checkStatus(living.storeId)
  await setup.merchantApi.arrived(ACCOUNT)
  await setup.logInAgain()
  expect(await late).toMatchObject({ state: 'logged-out' })
  expect(setup.governor.isLoggedOut('toss', setup.slot.slotId)).toBe(false)
  expect(await work(living, who)).toEqual([living.toss.merchantId, '88001'])
})
