import { call, event, flag, optional, planned, text } from './define'
import type { InquiriesSnapshot } from '../inquiries/inquiry-record'

export const inquiries = {
  get: call<() => InquiriesSnapshot>([]),
  refresh: call<(storeId?: string) => void>([optional(text)]),
  answerInquiry: planned(
    call<(key: string, text: string, confirmUncertain?: boolean) => unknown>([text, text, optional(flag)], {
      channel: 'inquiries:answer',
      asUser: false,
      ownResult: true,
    }),
  ),
  answered: planned(call<() => unknown>([])),
  onUpdated: event<InquiriesSnapshot>('inquiries:updated'),
}
