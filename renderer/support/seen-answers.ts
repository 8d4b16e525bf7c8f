import { isRecord } from '../../shared/base/checks'
import type { ErrorReportRecord } from '../../shared/notices/error-report'

const KEY = 'kovela.errorReports.seen'

/** The time of the newest answer of the maker that the seller has read, by report. */
type SeenAnswers = Readonly<Record<string, number>>

export function readSeen(): SeenAnswers {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(KEY) ?? '{}')
    if (!isRecord(stored)) return {}
    return Object.fromEntries(
      Object.entries(stored).flatMap(([id, time]) => (typeof time === 'number' ? [[id, time]] : [])),
    )
  } catch {
    return {}
  }
}

/** Remembers that the seller has read this report. Returns undefined when that was known already. */
export function markSeen({
  reportId,
  lastAdminMessageAt = 0,
  messages,
}: ErrorReportRecord): SeenAnswers | undefined {
  const answers = messages.filter(({ author }) => author === 'admin').map(({ createdAt }) => createdAt)
  const time = Math.max(0, lastAdminMessageAt, ...answers)
  const seen = readSeen()
  if (time <= (seen[reportId] ?? 0)) return undefined
  const next = { ...seen, [reportId]: time }
  localStorage.setItem(KEY, JSON.stringify(next))
  return next
}
