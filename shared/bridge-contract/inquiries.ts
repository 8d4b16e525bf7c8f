import { call, event, flag, optional, text } from './define'
import type { AnsweredInquiries, InquiriesSnapshot } from '../inquiries/inquiry-record'

export const inquiries = {
  get: call<() => InquiriesSnapshot>([]),
  refresh: call<(storeId?: string) => void>([optional(text)]),
  answerInquiry: call<
    (key: string, text: string, confirmUncertain?: boolean) => { verified: true; message?: string }
  >([text, text, optional(flag)], { channel: 'inquiries:answer', asUser: false, ownResult: true }),
  answered: call<() => AnsweredInquiries>([]),
  onUpdated: event<InquiriesSnapshot>('inquiries:updated'),
}
