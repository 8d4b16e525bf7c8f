import type {
  ErrorReportBegun,
  ErrorReportPage,
  ErrorReportPreview,
  ErrorReportReceipt,
  ErrorReportRecord,
  ReportImagePreview,
} from '../notices/error-report'
import { anything, call, text } from './define'

export const errorReports = {
  begin: call<(screen: unknown) => ErrorReportBegun>([anything]),
  pickReference: call<() => ReportImagePreview | undefined>([]),
  clearReference: call<() => void>([]),
  preview: call<(input: unknown) => ErrorReportPreview>([anything]),
  send: call<() => ErrorReportReceipt>([]),
  save: call<() => void>([]),
  copy: call<() => void>([]),
  discard: call<() => void>([]),
  list: call<(cursor?: unknown) => ErrorReportPage>([anything]),
  get: call<(reportId: unknown) => ErrorReportRecord>([anything]),
  reply: call<(reportId: string, body: string) => ErrorReportRecord>([text, text]),
}
