import { errorReportHandlers } from '../notices/error-report-handlers'
import type { Account } from './open-account'
import type { RoomHandlers } from './room-handlers'

/** The reports that the seller has sent to the maker. */
export function openNotices({ api }: Account) {
  return { handlers: { errorReports: errorReportHandlers(api) } satisfies RoomHandlers }
}
