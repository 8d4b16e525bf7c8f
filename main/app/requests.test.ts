import { expect, test, vi } from 'vitest'
import { type Handlers, requestChannels } from '../../shared/bridge-contract'
import { CodedError } from '../base/errors'
import { answerRequests } from './requests'

class LoginError extends CodedError {
  override readonly publicCode = true
}

const asUser = <Result>(work: () => Promise<Result>) => work()

/** A handler for every call, and these. */
function handlersWith(changes: { [Space in keyof Handlers]?: Partial<Handlers[Space]> }): Handlers {
  const handlers: Record<string, object> = {}
  for (const { space, name } of requestChannels) {
    handlers[space] = { ...handlers[space], [name]: () => {} }
  }
  for (const [space, methods] of Object.entries(changes)) handlers[space] = { ...handlers[space], ...methods }
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- it was made from the contract
  return handlers as Handlers
}

const answerWith = (changes: Parameters<typeof handlersWith>[0], run = asUser) =>
  answerRequests(handlersWith(changes), { asUser: run, complete: true })

const REFUSED = { ok: false, error: { code: 'INTERNAL', message: '요청을 처리하지 못했습니다.' } }

test.each([
  ['a value', () => 7, { ok: true, data: 7 }],
  ['nothing', () => undefined, { ok: true }],
  [
    'an error whose code may be told',
    () => Promise.reject(new LoginError('LOGIN_CANCELLED', '로그인을 취소했습니다.')),
    { ok: false, error: { code: 'LOGIN_CANCELLED', message: '로그인을 취소했습니다.' } },
  ],
  [
    'an error whose code stays inside',
    () => {
      throw new CodedError('LOGGED_OUT', '스마트스토어 로그인이 필요합니다.')
    },
    { ok: false, error: { code: 'INTERNAL', message: '스마트스토어 로그인이 필요합니다.' } },
  ],
  ['a thrown text', () => Promise.reject('secret'), REFUSED],
])('a handler that ends with %s gives a result record', async (_case, get, expected) => {
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- what the page gets does not depend on the type
  const answer = answerWith({ mcp: { status: get as () => never } })
  expect(JSON.parse(JSON.stringify(await answer('mcp:status', [])))).toEqual(expected)
})

test('no handler runs for an unknown channel or wrong arguments', async () => {
  const work = vi.fn()
  const answer = answerWith({ orders: { getSheet: work }, notifications: { retry: work } })
  const calls: [string, unknown[]][] = [
    ['orders:getSheet', []],
    ['orders:getSheet', ['store', 1]],
    ['orders:getSheet', ['store', '1', 'more']],
    ['notifications:retry', [['id', null]]],
    ['orders:delete', []],
    ['constructor', []],
  ]
  for (const [channel, args] of calls) expect(await answer(channel, args)).toEqual(REFUSED)
  expect(work).not.toHaveBeenCalled()
})

test('an argument that was left out does not reach the handler as null', async () => {
  const refresh = vi.fn()
  const answer = answerWith({ inquiries: { refresh } })
  await answer('inquiries:refresh', [])
  await answer('inquiries:refresh', [null])
  expect(refresh.mock.calls).toEqual([[undefined], [undefined]])
})

test('an order action returns its whole result, and is not run as a user action', async () => {
  const result = { ok: false as const, error: { code: 'OC_STOCK', message: '…', stockReportHint: '…' } }
  const placeOwnerclanOrder = vi.fn(async () => result)
  const approveCancel = () => Promise.reject(new Error('broken'))
  let userActions = 0
  const run: typeof asUser = (work) => {
    userActions++
    return work()
  }
  const answer = answerWith({ actions: { placeOwnerclanOrder, approveCancel } }, run)
  const order = ['store', '1', ['11'], { confirmDuplicate: true }]
  expect(await answer('actions:placeOwnerclanOrder', order)).toBe(result)
  expect(placeOwnerclanOrder).toHaveBeenCalledExactlyOnceWith(...order)
  expect(await answer('actions:placeOwnerclanOrder', ['store', 5, null, {}])).toEqual(REFUSED)
  expect(await answer('actions:approveCancel', ['store', []])).toEqual({
    ok: false,
    error: { code: 'INTERNAL', message: 'broken' },
  })
  expect(userActions).toBe(0)
  await answer('orders:refresh', [])
  expect(userActions).toBe(1)
})

test('a call without a handler stops the start of a development run only', async () => {
  const { orders: _left, ...rest } = handlersWith({ stores: { list: () => [] } })
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- what the type check would refuse
  const handlers = rest as unknown as Handlers
  expect(() => answerRequests(handlers, { asUser, complete: true })).toThrow('orders:get')

  const stray = vi.spyOn(console, 'error').mockImplementation(() => {})
  const answer = answerRequests(handlers, { asUser, complete: false })
  expect(stray).toHaveBeenCalledOnce()
  expect(await answer('orders:get', [])).toEqual(REFUSED)
  expect(await answer('stores:list', [])).toEqual({ ok: true, data: [] })
})
