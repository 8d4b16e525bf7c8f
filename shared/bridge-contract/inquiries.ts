import { call, event, optional, rawCall, text } from './define'
import type { InquiriesSnapshot } from '../inquiries/inquiry-record'

export const inquiries = {
  get: call<() => InquiriesSnapshot>([]),
  refresh: call<(storeId?: string) => void>([optional(text)]),
  answerInquiry:
    rawCall<(key: string, text: string, confirmUncertain?: boolean) => unknown>('inquiries:answer'),
  answered: call<() => unknown>([]),
  onUpdated: event<InquiriesSnapshot>('inquiries:updated'),
}
