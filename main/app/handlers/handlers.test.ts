import { expect, test, vi } from 'vitest'
import type { IpcResult } from '../../../shared/bridge-contract'
import { errorReportHandlers } from './error-report-handlers'
import { marketHandlers } from '../../stores/market-handlers'
import { placedByHand } from './order-actions'

test('a purchase by hand takes the order from the automatic ones, but never runs beside another', async () => {
  const done: IpcResult = { ok: true, data: 'placed' }
  const place = vi.fn(async () => done)
  const manual = vi.fn()
  let busy = false
  const services = {
    ordering: { isBusy: () => busy },
    autoOrder: { run: async () => {}, stop() {}, manual },
  }
  const order: [string, string, string[]] = ['store', '1', ['11', '12']]
  expect(await placedByHand(services, place)(...order, { memo: '' })).toBe(done)
  expect(manual).toHaveBeenCalledExactlyOnceWith(...order)
  expect(place).toHaveBeenCalledExactlyOnceWith(...order, { memo: '' })
  busy = true
  expect(await placedByHand(services, place)(...order)).toMatchObject({ error: { code: 'OC_BUSY' } })
  expect([manual, place].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
  // Where ordering could not start, `place` says so.
  await placedByHand({}, place)(...order)
  expect([manual, place].map(({ mock }) => mock.calls.length)).toEqual([1, 2])
})

test('reports are only asked for by what can be the name of one', async () => {
  const api = { listErrorReports: vi.fn(async () => ({ items: [] })), getErrorReport: vi.fn() }
  const handlers = errorReportHandlers(api)
  expect(() => handlers.list('x'.repeat(501))).toThrow('목록을 읽을 수 없습니다.')
  for (const id of ['1234567', '12345678/', 12345678]) {
    expect(() => handlers.get(id)).toThrow('신고를 찾을 수 없습니다.')
  }
  await handlers.list()
  await handlers.get('report-1')
  expect(api.listErrorReports.mock.calls).toEqual([[undefined]])
  expect(api.getErrorReport.mock.calls).toEqual([['report-1']])
})

test('the stores of an account that was logged in to add one are collected, those of the web edition are not', async () => {
  const channel = { channelKey: '', accountId: '', name: '' }
  const account = {
    slotKey: 'a',
    alreadyLoggedIn: false,
    channels: [
      { ...channel, registeredStoreId: 'ours', registeredManagedBy: 'app' as const },
      { ...channel, registeredStoreId: 'web' },
      channel,
    ],
  }
  const accountLoggedIn = vi.fn()
  const nothing: any = {}
  const { smartstore } = marketHandlers({
    list: nothing,
    marketplaces: nothing,
    credentialSlots: nothing,
    smartstore: { ...nothing, loginNewAccount: async () => account, loginAccount: async () => account },
    logins: { ...nothing, accountLoggedIn },
  })
  expect(await smartstore.loginNewAccount()).toBe(account)
  expect(await smartstore.loginAccount('a')).toBe(account)
  expect(accountLoggedIn.mock.calls).toEqual([
    ['naver', ['ours']],
    ['naver', ['ours']],
  ])
})
