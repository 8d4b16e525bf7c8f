import { expect, test, vi } from 'vitest'
import { requestChannels, type Handlers } from '../../shared/bridge-contract'
import { CodedError } from '../base/errors'
import { answerRequests } from './requests'

class LoginError extends CodedError {
  override readonly publicCode = true
}

const asUser = <Result>(work: () => Promise<Result>) => work()

/** A work for every call of the contract, with these in place of some. */
function worksWith(changes: { [Space in keyof Handlers]?: Partial<Handlers[Space]> }): Handlers {
  const handlers: Record<string, object> = {}
  for (const { space, name } of requestChannels) handlers[space] = { ...handlers[space], [name]: () => {} }
  for (const [space, methods] of Object.entries(changes)) handlers[space] = { ...handlers[space], ...methods }
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- it was made from the contract
  return handlers as Handlers
}

const answerWith = (changes: Parameters<typeof worksWith>[0]) =>
  answerRequests(worksWith(changes), { asUser, complete: true })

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
])('work that ends with %s is answered as a record', async (_case, get, expected) => {
  const answer = answerWith({ mcp: { status: get } })
  expect(JSON.parse(JSON.stringify(await answer('mcp:status', [])))).toEqual(expected)
})

test('no work runs for an unknown channel or wrong arguments', async () => {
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

test('an argument that was left out does not reach the work as null', async () => {
  const refresh = vi.fn()
  const answer = answerWith({ inquiries: { refresh } })
  await answer('inquiries:refresh', [])
  await answer('inquiries:refresh', [null])
  expect(refresh.mock.calls).toEqual([[undefined], [undefined]])
})

test('a raw call gets what was sent, answers its own record, and fails towards the page', async () => {
  const own = { ok: false as const, error: { code: 'OC_BUSY', message: '…', stockReportHint: true } }
  const placeOwnerclanOrder = vi.fn(async () => own)
  const approveCancel = () => Promise.reject(new Error('broken'))
  const answer = answerWith({ actions: { placeOwnerclanOrder, approveCancel } })
  expect(await answer('actions:placeOwnerclanOrder', ['store', 5, null, {}])).toBe(own)
  expect(placeOwnerclanOrder).toHaveBeenCalledWith('store', 5, null, {})
  await expect(answer('actions:approveCancel', [])).rejects.toThrow('broken')
})

test('a listed call without work stops the start of a development run only', async () => {
  const { orders: _left, ...rest } = worksWith({ stores: { list: () => [] } })
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- what the type check would refuse
  const handlers = rest as unknown as Handlers
  expect(() => answerRequests(handlers, { asUser, complete: true })).toThrow('orders:get')

  const stray = vi.spyOn(console, 'error').mockImplementation(() => {})
  const answer = answerRequests(handlers, { asUser, complete: false })
  expect(stray).toHaveBeenCalledOnce()
  expect(await answer('orders:get', [])).toEqual(REFUSED)
  expect(await answer('stores:list', [])).toEqual({ ok: true, data: [] })
})
