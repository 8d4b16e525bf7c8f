import { expect, test, vi } from 'vitest'
import type { IpcResult } from '../../../shared/bridge-contract'
import { errorReportWorks } from './error-report-works'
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
  const order = ['store', '1', ['11', '12']]
  expect(await placedByHand(services, place)(...order, { memo: '' })).toBe(done)
  expect(manual).toHaveBeenCalledExactlyOnceWith(...order)
  expect(place).toHaveBeenCalledExactlyOnceWith(...order, { memo: '' })
  busy = true
  expect(await placedByHand(services, place)(...order)).toMatchObject({ error: { code: 'OC_BUSY' } })
  expect([manual, place].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
  // What makes no sense, and what has no service, the action itself refuses.
  await placedByHand(services, place)('store', 1, ['11'])
  await placedByHand({}, place)(...order)
  expect([manual, place].map(({ mock }) => mock.calls.length)).toEqual([1, 3])
})

test('reports are only asked for by what can be the name of one', async () => {
  const api = { listErrorReports: vi.fn(async () => ({ items: [] })), getErrorReport: vi.fn() }
  const works = errorReportWorks(api)
  expect(() => works.list('x'.repeat(501))).toThrow('목록을 읽을 수 없습니다.')
  for (const id of ['1234567', '12345678/', 12345678]) {
    expect(() => works.get(id)).toThrow('신고를 찾을 수 없습니다.')
  }
  await works.list()
  await works.get('report-1')
  expect(api.listErrorReports.mock.calls).toEqual([[undefined]])
  expect(api.getErrorReport.mock.calls).toEqual([['report-1']])
})
