import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { MINUTE } from '../../../shared/base/time'
import { hanaToss } from '../../../stand-ins/seed'
import { shopOf, success } from '../../../stand-ins/toss/envelope'
import { tossSetup, tossStores } from '../../../tools/testing/toss-setup'
import { until } from '../../../tools/until'
import { systemClock } from '../../base/clock'
import { configureDiagnostics } from '../../diagnostics/diag'
import { recordedLog } from '../../diagnostics/recorded-log'
import type { TossCallOptions, TossPage } from './toss-page'

const [living] = tossStores
let setup: Awaited<ReturnType<typeof tossSetup>>

beforeAll(async () => {
  setup = await tossSetup({ browser: true, ownProcesses: true })
  setup.api.on('GET /api-public/v3/test/who', (asked) =>
    success([String(shopOf(asked).merchantId), asked.headers['x-merchant-user-id']]),
  )
})
afterAll(() => setup.close())
afterEach(() => {
  configureDiagnostics()
  setup.pages.loggedOutBy = 'answer'
})

const work = <Result>(task: (page: TossPage) => Promise<Result>) =>
  setup.access.orders.work(living.storeId, { label: '주문 수집', priority: 'order' }, task)
const call = (path: string, options?: TossCallOptions) => work((page) => page.call(path, options))
const pageLoads = () => setup.center.calls('GET /').length

test('a silent server and a page that hangs are told apart, and the next work goes on', async () => {
  setup.api.fail('GET /api-public/v3/test/who', { ending: 'silence', times: 1 })
  await expect(call('/v3/test/who', { timeoutMs: 2500 })).rejects.toMatchObject({
    code: 'TIMEOUT',
    message: '토스쇼핑 주문 수집 응답 시간 초과 — 토스 서버가 응답하지 않음',
  })
  const hangs = work(async (page) => {
    void page.evaluate('(() => { for (;;); })()').catch(() => {})
    return page.call('/v3/test/who', { timeoutMs: 2500 })
  })
  await expect(hangs).rejects.toMatchObject({
    code: 'TIMEOUT',
    message: '토스쇼핑 주문 수집 응답 시간 초과 — 페이지가 답하지 않음(화면 shopping-seller.toss.im)',
  })
  expect(await work((page) => page.evaluate('1 + 1'))).toBe(2)
})

test('a page that no longer answers since its last work is replaced', async () => {
  const loads = pageLoads()
  setup.center.on('POST /last', () => success(null))
  const last = `void setTimeout(() => { navigator.sendBeacon('/last'); for (;;); }, 50)`
  await work((page) => page.evaluate(last))
  await setup.center.arrived('POST /last')
  expect(await call('/v3/test/who')).toEqual([living.toss.merchantId, '88001'])
  expect(pageLoads()).toBeGreaterThan(loads)
})

test.each(['answer', 'script'] as const)(
  'an account that was logged out is asked no more until it has logged in (by %s)',
  async (way) => {
    const log = recordedLog()
    setup.pages.loggedOutBy = way
    setup.accounts.closePages(setup.slot)
    setup.logOut(hanaToss.email)
    await until(async () => {
      await expect(call('/v3/test/who')).rejects.toThrow()
      return (await setup.accounts.checkStatus(living.storeId)).state === 'logged-out'
    })
    // Toss may say so while it fails, so it is asked once more.
    expect(setup.governor.isLoggedOut('toss', setup.slot.slotId)).toBe(false)
    const later = vi.spyOn(systemClock, 'now').mockImplementation(() => Date.now() + 10 * MINUTE)
    await until(async () => {
      await expect(call('/v3/test/who')).rejects.toThrow()
      return setup.governor.isLoggedOut('toss', setup.slot.slotId)
    })
    later.mockRestore()
    const sent = setup.merchantApi.calls().length
    await expect(call('/v3/test/who')).rejects.toMatchObject({ code: 'LOGGED_OUT' })
    expect(await setup.accounts.checkStatus(living.storeId)).toMatchObject({ state: 'logged-out' })
    expect(setup.merchantApi.calls()).toHaveLength(sent)
    expect(log.map(({ code }) => code)).toContain('LOGGED_OUT_SKIP')

    await setup.logInAgain()
    expect(await call('/v3/test/who')).toEqual([living.toss.merchantId, '88001'])
  },
)
