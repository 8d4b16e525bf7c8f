import { call, event, text } from './define'

export const diagnostics = {
  get: call<() => unknown>([]),
  resume: call<(operation: string) => void>([text]),
  openLogs: call<() => void>([]),
  onUpdated: event<unknown>('diagnostics:updated'),
}
