import type { DiagLogEntry } from '../../shared/diagnostics/log-record'

/** For tests: entries of half a kilobyte each, whose time is their number. */
export const someLogEntries = (count: number): DiagLogEntry[] =>
  Array.from({ length: count }, (_, ts) => ({
    ts,
    level: 'info',
    area: 'app',
    operation: 'noise',
    code: 'X',
    message: 'x'.repeat(450),
  }))
