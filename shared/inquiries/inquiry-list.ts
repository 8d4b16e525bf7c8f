import type { InquiriesSnapshot, Inquiry } from './inquiry-record'

/** Names one question: a chat keeps its key from question to question. */
export const questionName = ({ key, askedAt }: Pick<Inquiry, 'key' | 'askedAt'>): string =>
  `${key} ${askedAt}`

/** All open inquiries that the seller sees, those of stores that can't be read now included. */
export const shownInquiries = ({
  inquiries,
  earlier = [],
}: Pick<InquiriesSnapshot, 'inquiries' | 'earlier'>) => [...inquiries, ...earlier]

/** Whether the number of open inquiries is known: none were read yet after a start, or when no store could be read. */
export const isCounted = (snapshot: InquiriesSnapshot | undefined): snapshot is InquiriesSnapshot =>
  snapshot !== undefined &&
  (shownInquiries(snapshot).length > 0 ||
    (snapshot.collectedAt !== undefined &&
      (snapshot.stores.length === 0 || snapshot.stores.some(({ state }) => state === 'ok'))))

export interface InquiryFilter {
  /** Only this store's. */
  storeId?: string
  kind?: Inquiry['source'] | undefined
  /** Each word must occur somewhere in the inquiry. */
  query?: string
  sort?: 'oldest' | 'newest'
}

/** Zero when it is not known when the question was asked. */
export const waitingTime = (askedAt: number, now: number): number =>
  askedAt === 0 ? 0 : Math.max(0, now - askedAt)

/** Returns copies with their waiting times as of now, the longest wait first. */
export function sortInquiries(inquiries: readonly Inquiry[], now = Date.now()): Inquiry[] {
  return inquiries
    .map((inquiry) => ({ ...inquiry, waitingMs: waitingTime(inquiry.askedAt, now) }))
    .toSorted((a, b) => a.askedAt - b.askedAt || (a.key < b.key ? -1 : Number(a.key > b.key)))
}

export function filterInquiries(
  inquiries: readonly Inquiry[],
  { storeId, kind, query = '', sort }: InquiryFilter,
  now = Date.now(),
): Inquiry[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  const found = inquiries.filter(
    (inquiry) =>
      (!storeId || inquiry.storeId === storeId) &&
      (!kind || inquiry.source === kind) &&
      (words.length === 0 || holdsAll(inquiry, words)),
  )
  const sorted = sortInquiries(found, now)
  return sort === 'newest' ? sorted.toReversed() : sorted
}

function holdsAll(inquiry: Inquiry, words: readonly string[]): boolean {
  const { productName, title, question, writer, orderNo, productOption } = inquiry
  const texts = [productName, title, question, writer, orderNo, productOption].map((text) =>
    text?.toLowerCase(),
  )
  return words.every((word) => texts.some((text) => text?.includes(word)))
}
