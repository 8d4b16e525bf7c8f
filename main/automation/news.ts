import type { LocalNotice } from '../../shared/notices/notice-record'
import type { OrderLine } from '../../shared/orders/order-line'
import { isRecord } from '../../shared/base/checks'
import { DAY } from '../../shared/base/time'
import type { KakaoEvent, KakaoEventName } from '../../shared/notices/kakao-event'
import type { Clock } from '../base/clock'
import { addMissing, type KeptState, keepState } from '../base/state-file'

/** No order waits for so long. */
const MEMORY = 90 * DAY

/** What the seller has been told of orders without a row in a journal. */
export class Told {
  /** By what it was about. */
  readonly #at = new Map<string, number>()
  readonly #kept: KeptState

  constructor(private readonly deps: { file: string; clock: Pick<Clock, 'now' | 'after'> }) {
    this.#kept = keepState({
      ...deps,
      parse: (json) =>
        new Map(
          Object.entries(isRecord(json) ? json : {}).flatMap(([key, at]) =>
            typeof at === 'number' ? [[key, at] as const] : [],
          ),
        ),
      take: (saved) => addMissing(this.#at, saved),
      content: () => Object.fromEntries(this.#at),
    })
  }

  has(key: string): boolean {
    return this.#at.has(key)
  }

  add(...keys: readonly string[]) {
    const now = this.deps.clock.now()
    for (const [key, at] of this.#at) if (now - at > MEMORY) this.#at.delete(key)
    for (const key of keys) this.#at.set(key, now)
    this.#kept.trySave()
  }
}

export interface NewsDeps {
  clock: Pick<Clock, 'now'>
  lines: () => readonly OrderLine[]
  notice: (notices: LocalNotice[]) => void
  kakao: (events: KakaoEvent[]) => void
  /** The same key for the same facts, so that nobody gets a message twice. */
  kakaoDedupeKey: (storeId: string, event: KakaoEventName, identities: readonly string[]) => string
  told: Pick<Told, 'has' | 'add'>
}

type Notice = Omit<LocalNotice, 'handler' | 'type' | 'createdAt'> & { createdAt?: number }

/** What an automation tells the seller: on the phone at once, and in the list of notices at the end of its run. */
export class News {
  #notices: { notice: LocalNotice; told?: () => void }[] = []

  constructor(
    private readonly deps: NewsDeps,
    /** Of its notices. */
    private readonly type: string,
    /** Where it is written down what the seller knows. */
    private readonly journal: { together: (work: () => void) => void },
  ) {}

  /**
   * `told` writes down that the seller knows. It is called when the notice has been handed over: if the application ends
   * before that, the next run tells it.
   */
  inform(notice: Notice, told?: () => void) {
    if (this.#notices.some((other) => other.notice.notificationId === notice.notificationId)) return
    const createdAt = this.deps.clock.now()
    this.#notices.push({ notice: { createdAt, ...notice, handler: 'human', type: this.type }, told })
  }

  /** `identities` are the facts that make it this message and no other. */
  message(event: Omit<KakaoEvent, 'dedupeKey'>, identities: readonly string[]) {
    const { kakao, kakaoDedupeKey } = this.deps
    kakao([
      {
        ...event,
        productName: event.productName?.slice(0, 200),
        reason: event.reason?.slice(0, 200),
        dedupeKey: kakaoDedupeKey(event.storeId, event.event, identities),
      },
    ])
  }

  /** The name of the first product of the store that is meant. */
  productName(storeId: string, isMeant: (line: OrderLine) => boolean): string | undefined {
    return this.deps.lines().find((line) => line.storeId === storeId && isMeant(line))?.productName
  }

  /** Hands over the notices that have gathered. */
  flush() {
    const news = this.#notices.splice(0)
    if (news.length > 0) this.deps.notice(news.map(({ notice }) => notice))
    this.journal.together(() => {
      for (const { told } of news) told?.()
    })
  }
}
