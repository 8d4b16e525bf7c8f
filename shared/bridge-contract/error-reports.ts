import { anything, call, text } from './define'

export const errorReports = {
  begin: call<(screen: unknown) => unknown>([anything]),
  pickReference: call<() => unknown>([]),
  clearReference: call<() => void>([]),
  preview: call<(input: unknown) => unknown>([anything]),
  send: call<() => unknown>([]),
  save: call<() => void>([]),
  copy: call<() => void>([]),
  discard: call<() => void>([]),
  list: call<(cursor?: unknown) => unknown>([anything]),
  get: call<(reportId: unknown) => unknown>([anything]),
  reply: call<(reportId: string, body: string) => unknown>([text, text]),
}
