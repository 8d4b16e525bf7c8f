import { call, event, text } from './define'
import type { DiagnosticsSnapshot } from '../diagnostics/log-record'

export const diagnostics = {
  get: call<() => DiagnosticsSnapshot>([]),
  resume: call<(operation: string) => void>([text]),
  openLogs: call<() => void>([]),
  onUpdated: event<DiagnosticsSnapshot>('diagnostics:updated'),
}
