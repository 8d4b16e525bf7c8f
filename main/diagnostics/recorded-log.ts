import type { DiagLogInput } from '../../shared/diagnostics/log-record'
import { configureDiagnostics } from './diag'

/** For tests: collects everything that is logged from now on. */
export function recordedLog(): DiagLogInput[] {
  const entries: DiagLogInput[] = []
  configureDiagnostics({
    log: (entry) => entries.push(entry),
    rejected: (entry) => entries.push(entry),
    touch: () => {},
    isPaused: () => false,
    blocked: () => false,
    isTry: () => false,
  })
  return entries
}
