import { sortInquiries } from '../../shared/inquiries/inquiry-list'
import type { InquiriesSnapshot, Inquiry, InquiryStoreState } from '../../shared/inquiries/inquiry-record'
import type { Clock } from '../base/clock'
import type { ReadInquiry } from '../market/market-inquiries'

const nothing = (): InquiriesSnapshot => ({ running: false, stores: [], inquiries: [], manualOnly: true })

interface InboxDeps {
  clock: Pick<Clock, 'now'>
  /** Sends the snapshot to the page. */
  publish: (snapshot: InquiriesSnapshot) => void
}

/**
 * The open inquiries of all stores, and which of them may have an answer already that nobody has seen in the center.
 * Never written to a file, because it is what customers wrote.
 */
export class InquiryInbox {
  #current = nothing()
  readonly #read = new Map<string, ReadInquiry>()
  /**
   * Inquiries whose answer was sent but not seen in the center, and whether they may be answered again: once a later
   * reading has found them still open. They outlive a failed reading.
   */
  readonly #uncertain = new Map<string, { storeId: string; retryAllowed: boolean }>()
  /** How often a store was cleared: readings that began before that are outdated. */
  readonly #revisions = new Map<string, number>()
  /**
   * The keys of what the seller has answered since the latest reading of their store began. That takes minutes, and its
   * list may be older than the answer.
   */
  readonly #answeredSince = new Map<string, Set<string>>()

  constructor(private readonly deps: InboxDeps) {}

  get current(): InquiriesSnapshot {
    return this.#current
  }

  /** With the waiting times as they are now. */
  snapshot(): InquiriesSnapshot {
    const now = this.deps.clock.now()
    const { inquiries, earlier = [] } = this.#current
    return {
      ...this.#current,
      inquiries: sortInquiries(inquiries, now),
      ...(earlier.length > 0 ? { earlier: sortInquiries(earlier, now) } : { earlier: undefined }),
    }
  }

  change(part: Partial<InquiriesSnapshot>) {
    this.#current = { ...this.#current, ...part }
  }

  publish(part: Partial<InquiriesSnapshot> = {}) {
    this.change(part)
    this.#current = this.snapshot()
    this.deps.publish(this.#current)
  }

  revision(storeId: string): number {
    return this.#revisions.get(storeId) ?? 0
  }

  /** Call it when the store's reading begins. */
  begin(storeId: string) {
    this.#answeredSince.set(storeId, new Set())
  }

  find(key: string): ReadInquiry | undefined {
    return this.#read.get(key)
  }

  /** Undefined unless an answer was sent whose fate is not known. */
  uncertainty(key: string): { retryAllowed: boolean } | undefined {
    return this.#uncertain.get(key)
  }

  /** Replaces a store's open inquiries by those of a new reading. */
  accept(storeId: string, listed: readonly ReadInquiry[]) {
    const late = this.#answeredSince.get(storeId) ?? new Set()
    const read = listed.filter(({ inquiry: { key } }) => !late.has(key) || this.#uncertain.has(key))
    const keys = new Set([...late, ...read.map(({ inquiry }) => inquiry.key)])
    this.#settle(storeId, (key) => !keys.has(key))
    this.#drop(storeId)
    for (const one of read) {
      const { key } = one.inquiry
      this.#read.set(key, one)
      if (this.#uncertain.has(key) && !late.has(key))
        this.#uncertain.set(key, { storeId, retryAllowed: true })
    }
    this.change({
      inquiries: [
        ...this.#current.inquiries,
        ...read.map(({ inquiry }) => ({ ...inquiry, ...this.#marks(inquiry.key) })),
      ],
    })
  }

  /** For a store that could not be read. The seller goes on seeing what was there. */
  lose(storeId: string) {
    const seenAt = this.#current.stores.find((row) => row.storeId === storeId)?.collectedAt
    const { inquiries, earlier = [] } = this.#current
    const lost = [...inquiries.map((inquiry) => ({ ...inquiry, seenAt })), ...earlier]
    this.#drop(storeId)
    const kept = this.#current.earlier ?? []
    this.change({ earlier: [...kept, ...lost.filter((inquiry) => inquiry.storeId === storeId)] })
  }

  #drop(storeId: string) {
    for (const { key } of this.#readOf(storeId)) this.#read.delete(key)
    const stays = (inquiry: Inquiry) => inquiry.storeId !== storeId
    const { inquiries, earlier = [] } = this.#current
    this.change({ inquiries: inquiries.filter(stays), earlier: earlier.filter(stays) })
  }

  showStore(row: InquiryStoreState) {
    const others = this.#current.stores.filter(({ storeId }) => storeId !== row.storeId)
    this.change({ stores: [...others, row] })
  }

  /** Call it when the store was logged out or deleted. */
  clear(storeId: string, removed: boolean) {
    this.#revisions.set(storeId, this.revision(storeId) + 1)
    this.#settle(storeId)
    this.#drop(storeId)
    const { stores } = this.#current
    this.publish({
      stores: removed
        ? stores.filter((row) => row.storeId !== storeId)
        : stores.map((row) => (row.storeId === storeId ? { ...row, state: 'logged-out' } : row)),
    })
  }

  /** The customer has changed it, or written more. */
  renew(one: ReadInquiry) {
    const { key } = one.inquiry
    if (!this.#read.has(key)) return
    this.#read.set(key, one)
    this.publish({
      inquiries: this.#current.inquiries.map((inquiry) =>
        inquiry.key === key ? { ...one.inquiry, ...this.#marks(key) } : inquiry,
      ),
    })
  }

  /** The center shows the answer. */
  answered({ key, storeId }: Pick<Inquiry, 'key' | 'storeId'>) {
    this.#answeredSince.get(storeId)?.add(key)
    this.#read.delete(key)
    this.#uncertain.delete(key)
    this.publish({ inquiries: this.#current.inquiries.filter((inquiry) => inquiry.key !== key) })
  }

  /** An answer was sent, and nobody knows whether the center has stored it. */
  doubt({ key, storeId }: Pick<Inquiry, 'key' | 'storeId'>) {
    this.#answeredSince.get(storeId)?.add(key)
    this.#uncertain.set(key, { storeId, retryAllowed: false })
    this.publish({
      inquiries: this.#current.inquiries.map((inquiry) =>
        inquiry.key === key ? { ...inquiry, ...this.#marks(key) } : inquiry,
      ),
    })
  }

  /** Call it when the seller has signed out. */
  reset() {
    this.#read.clear()
    this.#uncertain.clear()
    this.#answeredSince.clear()
    this.#current = nothing()
    this.publish()
  }

  #readOf(storeId: string): Inquiry[] {
    return [...this.#read.values()]
      .map(({ inquiry }) => inquiry)
      .filter((inquiry) => inquiry.storeId === storeId)
  }

  /** Ends the doubt about these inquiries of a store. Some may not be held now, because a reading has failed. */
  #settle(storeId: string, isMeant: (key: string) => boolean = () => true) {
    for (const [key, doubt] of this.#uncertain) {
      if (doubt.storeId === storeId && isMeant(key)) this.#uncertain.delete(key)
    }
  }

  #marks(key: string): Pick<Inquiry, 'uncertain' | 'retryAllowed'> {
    const doubt = this.#uncertain.get(key)
    return doubt === undefined ? {} : { uncertain: true, retryAllowed: doubt.retryAllowed }
  }
}
