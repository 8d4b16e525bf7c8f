import { areTexts, isListOf, isRecord, isText } from '../../shared/base/checks'
import { SECOND } from '../../shared/base/time'
import type { LocalNotice, NoticePage } from '../../shared/notices/notice-record'
import type { Clock } from '../base/clock'
import { keepState, type KeptState, type StateFile } from '../base/state-file'

const GAP_MS = 30 * SECOND

/** Something that may be shown as a popup. Its id is shown at most once, ever. */
export interface PopupNotice
  extends Pick<LocalNotice, 'notificationId' | 'title' | 'body' | 'storeId' | 'page'>,
    Partial<Pick<LocalNotice, 'type' | 'orderSeverity' | 'inquirySeverity'>> {
  /** The key of the order that it is about. */
  order?: string
}

interface Popup extends Pick<PopupNotice, 'title' | 'body' | 'page'> {
  /** The keys of the orders that it is about. */
  orders: string[]
}

interface SystemNotificationsDeps {
  clock: Clock
  /** `system-notifications.json` */
  file: StateFile
  /** Whether the seller wants popups and the system shows them. */
  enabled: () => boolean
  allows: (notice: PopupNotice) => boolean
  storeTitle: (storeId: string) => string | undefined
  show: (popup: Popup) => void
}

/**
 * Shows news as popups of the system, at least 30 seconds apart. What comes in between is shown as one popup with a
 * count.
 */
export class SystemNotifications {
  readonly #seen = new Set<string>()
  #pending: PopupNotice[] = []
  #lastShownAt: number | undefined
  /** What was offered while the file could not be read: it may have been shown already. */
  #held: PopupNotice[] = []
  #cancelTimer: (() => void) | undefined
  readonly #kept: KeptState

  constructor(private readonly deps: SystemNotificationsDeps) {
    this.#kept = keepState({
      ...deps,
      parse: popupsIn,
      take: (saved, late) => {
        for (const id of saved.seen) this.#seen.add(id)
        this.#pending = saved.pending
        this.#lastShownAt = saved.lastShownAt
        if (late) this.enqueue(this.#held.splice(0))
        // Also what was left from the last time that this seller was here.
        this.#schedule()
      },
      content: () => ({ seen: [...this.#seen], pending: this.#pending, lastShownAt: this.#lastShownAt }),
      forget: () => {
        this.#seen.clear()
        this.#pending = []
        this.#held = []
      },
    })
    this.settingsChanged()
  }

  enqueue(notices: readonly PopupNotice[]) {
    if (this.#kept.unread) {
      this.#held.push(...notices)
      return
    }
    const fresh = notices.filter(({ notificationId }) => {
      const isFresh = !this.#seen.has(notificationId)
      this.#seen.add(notificationId)
      return isFresh
    })
    if (fresh.length === 0) return
    const { enabled, allows } = this.deps
    // Those that are refused now are never shown.
    if (enabled()) this.#pending.push(...fresh.filter(allows).map(popupOf))
    this.#kept.trySave()
    this.#schedule()
  }

  /** Drops what the seller does not want to see any more. */
  readonly settingsChanged = () => {
    const { enabled, allows } = this.deps
    const wanted = enabled() ? this.#pending.filter(allows) : []
    const isChanged = wanted.length < this.#pending.length
    this.#pending = wanted
    if (wanted.length === 0) this.stop()
    if (isChanged) this.#kept.trySave()
    this.#schedule()
  }

  /** What waits is shown in the next run. */
  stop() {
    this.#cancelTimer?.()
    this.#cancelTimer = undefined
  }

  #schedule() {
    if (this.#cancelTimer || this.#pending.length === 0) return
    const { clock } = this.deps
    const left = this.#lastShownAt === undefined ? 0 : this.#lastShownAt + GAP_MS - clock.now()
    // Longer than the gap: the clock has been set back.
    const delay = left > GAP_MS ? 0 : Math.max(0, left)
    this.#cancelTimer = clock.after(delay, () => this.#flush(), { background: true })
  }

  #flush() {
    this.#cancelTimer = undefined
    const { clock, enabled, allows, show } = this.deps
    const [first, ...others] = enabled() ? this.#pending.filter(allows) : []
    this.#pending = []
    if (first !== undefined) this.#lastShownAt = clock.now()
    this.#kept.trySave()
    if (first === undefined) return
    const count = others.length + 1
    show({
      title: count === 1 ? first.title : `알림 ${count}건 · ${first.title}`,
      body: this.#withStore(first),
      page: pageOf([first, ...others]),
      orders: [...new Set([first, ...others].flatMap(({ order = [] }) => order))],
    })
  }

  #withStore({ storeId, body }: PopupNotice): string {
    const title = storeId && this.deps.storeTitle(storeId)
    return title && !body.startsWith(title) ? `${title} · ${body}` : body
  }
}

/** Where several lead. The notification centre tells nothing of orders, and the list of new orders takes any of them. */
function pageOf([first, ...others]: readonly [PopupNotice, ...PopupNotice[]]): NoticePage | undefined {
  if (others.every(({ page }) => page === first.page)) return first.page
  return [first, ...others].every(({ order }) => order !== undefined) ? 'new' : undefined
}

/** Notices of products carry much more, which would fill the file. */
const popupOf = ({
  notificationId,
  title,
  body,
  storeId,
  type,
  orderSeverity,
  inquirySeverity,
  page,
  order,
}: PopupNotice): PopupNotice => ({
  notificationId,
  title,
  body,
  storeId,
  type,
  orderSeverity,
  inquirySeverity,
  page,
  order,
})

function popupsIn(json: unknown): { seen: string[]; pending: PopupNotice[]; lastShownAt?: number } {
  const { seen, pending, lastShownAt } = isRecord(json) ? json : {}
  const isPopup = (one: unknown): one is PopupNotice =>
    isRecord(one) && [one.notificationId, one.title, one.body].every(isText)
  if (!areTexts(seen) || !isListOf(isPopup)(pending)) {
    throw new Error('시스템 알림 기록을 읽지 못했습니다')
  }
  return { seen, pending, lastShownAt: typeof lastShownAt === 'number' ? lastShownAt : undefined }
}
