import { call, event, optional, rawCall, text } from './define'

export const inquiries = {
  get: call<() => unknown>([]),
  refresh: call<(storeId?: string) => void>([optional(text)]),
  answerInquiry:
    rawCall<(key: string, text: string, confirmUncertain?: boolean) => unknown>('inquiries:answer'),
  answered: call<() => unknown>([]),
  onUpdated: event<unknown>('inquiries:updated'),
}
