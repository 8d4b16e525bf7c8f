/*
 * Checks that failures reach the page as a code and a message, and which login is tried for what
 * was typed. `shop` builds the actions on mocks and returns those too, so that a test can set and
 * inspect them.
 */
import { expect, test, vi } from 'vitest'
import { OwnerclanOrderError } from '../../shared/ownerclan/order-error'
import { LOGIN_MESSAGE, OcRequestError } from './request-error'
import { supplierActions } from './supplier-actions'

const store = { storeId: 's', title: '', ownerclanUserName: 'hana', ownerclanPassword: 'saved' }

function shop() {
  const deps = {
    ordering: vi.fn<() => never>(),
    links: vi.fn<() => never>(),
    verifyLogin: vi.fn<(userName: string, password: string) => Promise<void>>(async () => {}),
    getStore: async () => store,
    verified: vi.fn<(storeId: string, userName: string) => void>(),
  }
  return { ...deps, actions: supplierActions(deps) }
}

// An own error keeps its code and hint, while other errors are translated by category.
test.each([
  [
    new OwnerclanOrderError('OC_STOCK', '품절', { stockReportHint: '보고 대기 중' }),
    { code: 'OC_STOCK', message: '품절', stockReportHint: '보고 대기 중' },
  ],
  [new OcRequestError('timeout'), { code: 'OC_TIMEOUT', message: '오너클랜 응답 시간이 초과되었습니다.' }],
  [
    new OcRequestError(LOGIN_MESSAGE, { cls: 'network' }),
    { code: 'OC_NETWORK', message: '오너클랜에 연결하지 못했습니다.' },
  ],
])('the page hears of %s', async (failure, error) => {
  const { actions, ordering } = shop()
  // `ordering()` itself throws here, before `place` is reached, and must still become a result.
  ordering.mockImplementation(() => {
    throw failure
  })
  expect(await actions.placeOwnerclanOrder('s', '1', ['11'])).toEqual({ ok: false, error })
})

// The columns are the typed input, the login expected to be tried, and whether it counts as the
// saved one. An emptied user name is refused, but an emptied password means the saved one.
test.each([
  [{}, ['hana', 'saved'], true],
  [{ ownerclanPassword: '' }, ['hana', 'saved'], true],
  [{ ownerclanUserName: 'hana', ownerclanPassword: 'new' }, ['hana', 'new'], false],
  [{ ownerclanUserName: '' }, undefined, false],
])('a login with %j is tried, and remembered when it is the saved one', async (typed, tried, isSaved) => {
  const { actions, verifyLogin, verified } = shop()
  const { ok } = await actions.testOwnerclanLogin('s', typed)
  expect(ok).toBe(tried !== undefined)
  expect(verifyLogin.mock.calls).toEqual(tried ? [tried] : [])
  expect(verified).toHaveBeenCalledTimes(isSaved ? 1 : 0)
})
