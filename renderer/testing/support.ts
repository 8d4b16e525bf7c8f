import type { Handlers } from '../../shared/bridge-contract'
import type { DiagnosticsSnapshot } from '../../shared/diagnostics/log-record'
import type { ErrorReportItem, ErrorReportRecord } from '../../shared/notices/error-report'
import { HOUR, MINUTE } from '../../shared/base/time'

/** How healthy the application is, and what the seller has reported. */
export interface Support {
  diagnostics: DiagnosticsSnapshot
  reports: ErrorReportRecord[]
}

const now = Date.now()

export function someSupport(): Support {
  const well = { failures24h: 0, lastSuccessAt: now - 3 * MINUTE }
  return {
    diagnostics: {
      entries: [],
      health: [
        { area: 'smartstore', operation: 'order-collect', ...well },
        { area: 'smartstore', operation: 'inquiries', ...well, failures24h: 2, lastFailureAt: now - HOUR },
        { area: 'ownerclan', operation: 'api', ...well },
        { area: 'kovela', operation: 'inbox', ...well },
        { area: 'app', operation: 'update', ...well },
      ],
      contractChecks: [{ area: 'smartstore', name: '주문 화면', ok: true }],
      centerAssets: { 'order-app': '2026.12.28' },
      pauseReasons: {},
    },
    reports: [],
  }
}

export function supportHandlers(support: Support) {
  const reportOf = (reportId: unknown) => {
    const found = support.reports.find((report) => report.reportId === reportId)
    if (found === undefined) throw new Error('신고를 찾을 수 없습니다.')
    return found
  }
  return {
    diagnostics: { get: () => support.diagnostics, resume: () => {}, openLogs: () => {} },
    errorReports: {
      begin: () => ({ screenshot: somePicture }),
      pickReference: () => somePicture,
      clearReference: () => {},
      preview: () => ({
        json: JSON.stringify({ area: 'orders', description: '…', diagnostics: {} }, null, 2),
        bytes: 41_000,
        logEntries: 120,
        healthRows: 14,
        contractChecks: 3,
        appVersion: '1.8.0',
        platform: 'win32 x64',
        screenshot: somePicture,
      }),
      send: () => ({ reportId: 'R1', screenshot: 'uploaded', reference: 'none' }),
      save: () => {},
      copy: () => {},
      discard: () => {},
      list: () => ({ items: support.reports satisfies ErrorReportItem[], hasMore: false }),
      get: reportOf,
      reply(reportId, body) {
        const report = reportOf(reportId)
        report.messages = [...report.messages, { author: 'seller', createdAt: now, body }]
        return report
      },
    },
  } satisfies Partial<{ [Space in keyof Handlers]: Partial<Handlers[Space]> }>
}

/** A grey field of 4 by 3 pixels. */
const somePicture = {
  bytes: 180_000,
  dataUrl:
    "data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='320' height='200'%3E%3Crect width='100%25' height='100%25' fill='%238899aa'/%3E%3C/svg%3E",
}

export const someReport = (more: Partial<ErrorReportRecord> = {}): ErrorReportRecord => ({
  reportId: 'R1',
  area: 'orders',
  status: 'need-info',
  createdAt: now - 26 * HOUR,
  updatedAt: now - HOUR,
  excerpt: '발주확인을 눌러도 주문이 신규 주문에 남아 있습니다.',
  description: '발주확인을 눌러도 주문이 신규 주문에 남아 있습니다.\n새로고침해도 같습니다.',
  lastAdminMessageAt: now - HOUR,
  hasScreenshot: false,
  hasReferenceImage: false,
  messages: [
    {
      author: 'admin',
      createdAt: now - HOUR,
      body: '어느 스토어의 주문인지 알려 주세요.',
    },
  ],
  ...more,
})
