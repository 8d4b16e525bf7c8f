import { expect, test, vi } from 'vitest'
import { errorReportHandlers } from './error-report-handlers'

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
