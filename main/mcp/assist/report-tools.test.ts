import { expect, test, vi } from 'vitest'
import type { WriteRequest } from '../../../shared/agent/agent-record'
import { MINUTE } from '../../../shared/base/time'
import type { ErrorReportItem, ErrorReportRecord } from '../../../shared/notices/error-report'
import { fakeClock } from '../../base/fake-clock'
import { callTool, someSource } from '../testing'

const START = Date.parse('2026-01-05T12:00:00+09:00')
const REPORT_ID = '01JGXK5N2M8Q4R6T0V3W5Y7Z9A'
const given = { area: 'orders', userDescription: '주문 수집이  자꾸 실패합니다', assistantAnalysis: ' ' }

/** An application whose seller answers `approves` to every question. */
function desk(approves: boolean | Promise<boolean> = true) {
  const clock = fakeClock(START)
  const submit = vi.fn(async () => ({ reportId: REPORT_ID, screenshot: 'none', reference: 'none' }) as const)
  const prepareErrorReport = vi.fn(async () => ({
    display: '{ "all": 1 }',
    summaryLines: ['영역: 주문'],
    submit,
  }))
  const confirmWrite = vi.fn(async (_request: WriteRequest) => approves)
  const source = someSource({ clock, prepareErrorReport })
  const use = { source, confirmWrite }
  return { clock, submit, prepareErrorReport, confirmWrite, use }
}

test('the seller reads what is sent, and the same is not sent again for ten minutes', async () => {
  const { clock, use, submit, prepareErrorReport, confirmWrite } = desk()
  const sent = { value: { submitted: true, reportId: REPORT_ID, message: expect.any(String) } }
  expect(await callTool(use, 'submit_error_report', given)).toEqual(sent)
  expect(prepareErrorReport).toHaveBeenCalledWith({
    area: 'orders',
    description: given.userDescription,
    assistantAnalysis: undefined,
    attachScreenshot: false,
  })
  expect(confirmWrite.mock.calls[0]?.[0]).toMatchObject({
    title: '오류 신고 보내기',
    lines: ['영역: 주문'],
    detail: '{ "all": 1 }',
  })
  await clock.advance(9 * MINUTE)
  const again = { ...given, userDescription: ' 주문 수집이 자꾸 실패합니다' }
  expect((await callTool(use, 'submit_error_report', again)).refusal).toContain(`신고 번호 ${REPORT_ID}`)
  await clock.advance(MINUTE)
  expect(await callTool(use, 'submit_error_report', again)).toEqual(sent)
  expect(submit).toHaveBeenCalledTimes(2)
})

test('only one question is open about the same report, and a no leaves nothing behind', async () => {
  let answer = (_approved: boolean) => {}
  const { use, submit, confirmWrite } = desk(new Promise((resolve) => (answer = resolve)))
  const first = callTool(use, 'submit_error_report', given)
  await expect.poll(() => confirmWrite).toHaveBeenCalled()
  expect(await callTool(use, 'submit_error_report', given)).toEqual({
    refusal: '같은 내용의 신고 확인 창이 이미 열려 있습니다.',
  })
  answer(false)
  const cancelled = { value: { submitted: false, message: '사용자가 취소했습니다' } }
  expect(await first).toEqual(cancelled)
  expect(await callTool(use, 'submit_error_report', given)).toEqual(cancelled)
  expect(submit).not.toHaveBeenCalled()
})

test('a report that could not be sent may be sent again at once', async () => {
  const { use, submit } = desk()
  submit.mockRejectedValueOnce(new Error('offline'))
  expect(await callTool(use, 'submit_error_report', given)).toEqual({
    refusal: '신고를 보내지 못했습니다: offline',
  })
  expect((await callTool(use, 'submit_error_report', given)).value).toMatchObject({ submitted: true })
})

test('no AI from outside can send a report', async () => {
  const { use, prepareErrorReport } = desk()
  const { refusal } = await callTool({ source: use.source }, 'submit_error_report', given)
  expect(refusal).toContain('확인 창을 띄울 수 없어')
  expect(prepareErrorReport).not.toHaveBeenCalled()
})

const item = (change: Partial<ErrorReportItem>): ErrorReportItem => ({
  reportId: REPORT_ID,
  area: 'orders',
  status: 'received',
  createdAt: START,
  updatedAt: START,
  excerpt: '주문 수집이 실패합니다',
  ...change,
})

const record: ErrorReportRecord = {
  ...item({ status: 'deployed', fixedVersion: '1.9.0' }),
  description: '주문 수집이 실패합니다',
  hasScreenshot: true,
  hasReferenceImage: false,
  messages: [
    { author: 'admin', createdAt: START, body: '답'.repeat(300) },
    { author: 'seller', createdAt: START + MINUTE, body: '고맙습니다' },
  ],
}

test('the ten latest reports are listed, those with an answer with its start', async () => {
  const items = Array.from({ length: 20 }, (_, day) =>
    item({ createdAt: START + day, ...(day % 10 === 9 && { lastAdminMessageAt: START }) }),
  )
  const errorReport = vi.fn(async () => record)
  const source = someSource({ errorReports: async () => items, errorReport })
  const list = async () => (await callTool({ source }, 'list_my_error_reports')).value
  expect(await list()).toMatchObject({
    count: 10,
    reports: [
      { statusLabel: '접수', area: '주문', lastKovelaReply: { snippet: `${'답'.repeat(200)}…` } },
      ...Array.from({ length: 9 }, () => expect.not.objectContaining({ lastKovelaReply: expect.anything() })),
    ],
  })
  expect(errorReport).toHaveBeenCalledTimes(1)
  errorReport.mockRejectedValueOnce(new Error('500'))
  expect(await list()).toMatchObject({ count: 10 })
})

test('one report tells what was written and what came of it; a wrong number asks nobody', async () => {
  const errorReport = vi.fn(async () => record)
  const source = someSource({ errorReport })
  expect(await callTool({ source }, 'get_error_report', { reportId: ` ${REPORT_ID} ` })).toMatchObject({
    value: {
      closed: true,
      fixedVersion: '1.9.0',
      attachments: { screenshot: true, referenceImage: false },
      messages: [{ from: '코벨라' }, { from: '나', at: '2026-01-05 12:01' }],
    },
  })
  for (const reportId of [REPORT_ID.toLowerCase(), REPORT_ID.slice(1), `8${REPORT_ID.slice(1)}`]) {
    const { refusal } = await callTool({ source }, 'get_error_report', { reportId })
    expect(refusal).toContain('신고 번호 형식이 아닙니다')
  }
  expect(errorReport).toHaveBeenCalledTimes(1)
})
