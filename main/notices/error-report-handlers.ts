import type { Handlers } from '../../shared/bridge-contract'
import type { KovelaApi } from '../account/kovela-api'

const LONGEST_CURSOR = 500

/** The reports that the seller has sent. */
export const errorReportHandlers = (
  api: Pick<KovelaApi, 'listErrorReports' | 'getErrorReport'>,
): Pick<Handlers['errorReports'], 'list' | 'get'> => ({
  list(cursor) {
    const valid = cursor === undefined || (typeof cursor === 'string' && cursor.length <= LONGEST_CURSOR)
    if (!valid) throw new Error('목록을 읽을 수 없습니다.')
    return api.listErrorReports(cursor)
  },
  get: (reportId) => api.getErrorReport(errorReportId(reportId)),
})

function errorReportId(value: unknown): string {
  if (typeof value === 'string' && /^[\w-]{8,64}$/.test(value)) return value
  throw new Error('신고를 찾을 수 없습니다.')
}
