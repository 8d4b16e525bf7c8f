import { DAY, HOUR, MINUTE } from '../base/time'
import type { Inquiry } from './inquiry-record'

/** How long a question has waited: "1일 3시간". */
function inquiryWaitingLabel(waitingMs: number): string {
  const hours = Math.floor(waitingMs / HOUR)
  if (waitingMs >= DAY) return `${Math.floor(hours / 24)}일 ${hours % 24}시간`
  return waitingMs >= HOUR ? `${hours}시간` : `${Math.max(0, Math.floor(waitingMs / MINUTE))}분`
}

const waitTone = (waitingMs: number) => (waitingMs >= DAY ? 'danger' : waitingMs >= HOUR ? 'warning' : '')

/** The state of a question and its tone. `after` follows the waiting time, where that is known. */
export const inquiryState = (
  { askedAt, waitingMs }: Pick<Inquiry, 'askedAt' | 'waitingMs'>,
  answered: boolean,
  after = '',
) => {
  if (answered) return { text: '답변 완료', tone: 'success' }
  const waits = askedAt === 0 ? [] : [`${inquiryWaitingLabel(waitingMs)}${after}`]
  return { text: ['미답변', ...waits].join(' · '), tone: waitTone(waitingMs) }
}

export const inquiryKind = ({ source, category }: Pick<Inquiry, 'source' | 'category'>): string =>
  source === 'product' ? '상품문의' : `주문문의·${category}`

/** As in 2025. 3. 7. (금) 오후 2:05. */
export const askedLabel = (askedAt: number): string => (askedAt === 0 ? '' : format.format(askedAt))

const format = new Intl.DateTimeFormat('ko-KR', {
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  weekday: 'short',
  hour: 'numeric',
  minute: '2-digit',
  hour12: true,
})
