import { anything, call, planned, text } from './define'

export const errorReports = {
  begin: planned(call<(screen: unknown) => unknown>([anything])),
  pickReference: planned(call<() => unknown>([])),
  clearReference: planned(call<() => void>([])),
  preview: planned(call<(input: unknown) => unknown>([anything])),
  send: planned(call<() => unknown>([])),
  save: planned(call<() => void>([])),
  copy: planned(call<() => void>([])),
  discard: planned(call<() => void>([])),
  list: call<(cursor?: unknown) => unknown>([anything]),
  get: call<(reportId: unknown) => unknown>([anything]),
  reply: planned(call<(reportId: string, body: string) => unknown>([text, text])),
}
