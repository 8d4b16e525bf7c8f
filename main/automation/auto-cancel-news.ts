import { autoCancelChip } from '../../shared/automation/chips'
import type { KakaoEvent, KakaoEventName } from '../../shared/notices/kakao-event'
import type { LocalNotice } from '../../shared/notices/notice-record'
import type { OrderLine } from '../../shared/orders/order-line'
import { orderKey } from '../../shared/orders/order-view'
import type { Clock } from '../base/clock'
import type { AutoCancelEntry, OcCancelEvent } from './auto-cancel-journal'
import type { Journal } from './journal'

export interface CancelNewsDeps {
  clock: Pick<Clock, 'now'>
  lines: () => readonly OrderLine[]
  notice: (notices: LocalNotice[]) => void
  kakao: (events: KakaoEvent[]) => void
  kakaoDedupeKey: (storeId: string, event: KakaoEventName, identities: readonly string[]) => string
}

/** Tells the seller what has become of cancelled orders, each thing once. */
export class AutoCancelNews {
  #notices: LocalNotice[] = []
  /** The orders of each store that were finished in this run. */
  readonly #done = new Map<string, number>()

  constructor(
    private readonly deps: CancelNewsDeps,
    private readonly journal: Journal<AutoCancelEntry>,
  ) {}

  tell(row: AutoCancelEntry) {
    const { state, storeId, orderNo, notified } = row
    if (state === 'approving' || notified.includes(state)) return
    this.journal.write({ ...row, notified: [...notified, state] })
    if (state === 'done') {
      this.#done.set(storeId, (this.#done.get(storeId) ?? 0) + 1)
      return
    }
    const text = row.reason ?? autoCancelChip(row)
    if (state === 'shipped') this.#message(row, 'cancel_shipped', 'shipped')
    else if (state !== 'pending') this.#message(row, 'auto_order_failure', state, text)
    this.#inform({
      notificationId: `auto-cancel:${state}:${orderKey(storeId, orderNo)}`,
      orderSeverity: state === 'pending' ? 'normal' : 'important',
      storeId,
      title: autoCancelChip(row),
      body: `주문 …${orderNo.slice(-6)} · ${text}`,
    })
  }

  /** The supplier has cancelled a purchase, or will look at it. */
  supplierDid(row: AutoCancelEntry, event: OcCancelEvent) {
    if (row.notified.includes(event)) return
    this.journal.write({ ...row, notified: [...row.notified, event] })
    this.#message(row, event, event)
  }

  paused(storeId: string) {
    this.#inform({
      notificationId: `auto-cancel:contract-paused:${storeId}`,
      orderSeverity: 'important',
      storeId,
      title: '자동 취소 승인 중지 · 센터 화면 변경 감지',
      body: '센터 화면 변경 감지로 자동 취소 승인을 멈추었습니다',
    })
  }

  /** Hands over what has gathered. */
  flush() {
    for (const [storeId, count] of this.#done) {
      this.#inform({
        notificationId: `auto-cancel:done:${storeId}:${this.deps.clock.now()}`,
        orderSeverity: 'normal',
        storeId,
        title: `자동 취소 ${count}건`,
        body: '구매자 취소를 자동으로 처리했습니다',
      })
    }
    this.#done.clear()
    const notices = this.#notices.splice(0)
    if (notices.length > 0) this.deps.notice(notices)
  }

  #inform(notice: Omit<LocalNotice, 'handler' | 'type' | 'createdAt'>) {
    this.#notices.push({
      ...notice,
      createdAt: this.deps.clock.now(),
      handler: 'human',
      type: 'auto-cancel',
    })
  }

  #message(row: AutoCancelEntry, event: KakaoEventName, kind: string, text?: string) {
    const { storeId, orderNo, productOrderNos } = row
    const { lines, kakao, kakaoDedupeKey } = this.deps
    const line = lines().find(
      (one) => one.storeId === storeId && productOrderNos.includes(one.productOrderNo),
    )
    kakao([
      {
        storeId,
        event,
        orderNo,
        productName: line?.productName.slice(0, 200),
        ...(text !== undefined && { reason: `[취소] ${text}`.slice(0, 200) }),
        dedupeKey: kakaoDedupeKey(storeId, event, [orderNo, kind]),
      },
    ])
  }
}
