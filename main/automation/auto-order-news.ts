import { AUTO_ORDER_MAX_ATTEMPTS } from '../../shared/automation/auto-order'
import { autoOrderChip } from '../../shared/automation/chips'
import type { AutoOrderState } from '../../shared/automation/marks'
import { DAY, koreanDay } from '../../shared/base/time'
import type { KakaoEvent, KakaoEventName } from '../../shared/notices/kakao-event'
import type { LocalNotice } from '../../shared/notices/notice-record'
import type { OrderLine } from '../../shared/orders/order-line'
import { orderKey } from '../../shared/orders/order-view'
import type { Clock } from '../base/clock'
import type { AutoOrderEntry } from './auto-order-journal'
import type { Journal } from './journal'

export interface NewsDeps {
  clock: Pick<Clock, 'now'>
  notice: (notices: LocalNotice[]) => void
  kakao: (events: KakaoEvent[]) => void
  /** The same key for the same facts, so that nobody gets a message twice. */
  kakaoDedupeKey: (storeId: string, event: KakaoEventName, identities: readonly string[]) => string
  lines: () => readonly OrderLine[]
}

/** What the seller reads on the phone about an order that was held back. */
const reasons: Partial<Record<AutoOrderState, string>> = {
  duplicate_suspect: '중복 의심',
  stock: '품절',
  option_mismatch: '옵션 불일치',
  uncertain: '결과 확인 필요',
  expired: '자동 발주 기한 지남',
  credential: '오너클랜 계정 확인 필요',
  confirm_failed: '발주확인 실패',
  failed: '자동 발주 실패',
}

const titles: Partial<Record<AutoOrderState, string>> = {
  duplicate_suspect: '중복 의심 · 확인 필요',
  uncertain: '자동 발주 결과 확인 필요',
  confirm_failed: '자동 발주확인 실패 · 직접 확인 필요',
  insufficient_balance: '오너클랜 충전금 부족으로 자동 발주를 멈췄습니다',
}

const marginOf = ({ profitRate, minMarginRate }: AutoOrderEntry) =>
  `마진 ${profitRate?.toFixed(1) ?? '—'}% (기준 ${minMarginRate ?? '—'}%)`

/** Tells the seller what automatic ordering has done, each thing once. */
export class AutoOrderNews {
  #notices: LocalNotice[] = []

  constructor(
    private readonly deps: NewsDeps,
    private readonly journal: Journal<AutoOrderEntry>,
  ) {}

  /** `final`: an uncertain purchase will not be looked for again. */
  tell(row: AutoOrderEntry, { final = false } = {}) {
    const { state, storeId, orderNo, notified } = row
    if (state === 'uncertain' && row.attempts < AUTO_ORDER_MAX_ATTEMPTS && !final) return
    const now = this.deps.clock.now()
    const today = koreanDay(now)
    this.#message(row, today, now)
    const isBalance = state === 'insufficient_balance'
    if (
      isBalance
        ? this.journal.list().some(({ balanceNoticeDay }) => balanceNoticeDay === today)
        : notified.includes(state)
    ) {
      return
    }
    this.journal.write({
      ...row,
      notified: [...new Set([...notified, state])],
      ...(isBalance && { balanceNoticeDay: today }),
    })
    this.#notices.push({
      notificationId: isBalance
        ? `auto-order:balance:${today}`
        : `auto-order:${state}:${orderKey(storeId, orderNo)}`,
      createdAt: now,
      handler: 'human',
      type: 'auto-order',
      orderSeverity: 'important',
      storeId,
      title:
        state === 'margin_low'
          ? `자동 발주 보류: ${marginOf(row)}`
          : (titles[state] ?? `자동 발주 보류: ${autoOrderChip(row) ?? ''}`),
      body: '주문 처리 현황에서 확인하세요',
    })
  }

  placed(storeId: string, count: number) {
    const now = this.deps.clock.now()
    this.#notices.push({
      notificationId: `auto-order:placed:${storeId}:${now}`,
      createdAt: now,
      handler: 'human',
      type: 'auto-order',
      orderSeverity: 'normal',
      storeId,
      title: `자동 발주 ${count}건`,
      body: '오너클랜에 자동으로 발주했습니다',
    })
  }

  /** Hands over what has gathered. */
  flush() {
    const notices = this.#notices.splice(0)
    if (notices.length > 0) this.deps.notice(notices)
  }

  #message(row: AutoOrderEntry, today: string, now: number) {
    const { state, storeId, orderNo, at } = row
    const { kakao, kakaoDedupeKey, lines } = this.deps
    if (state === 'insufficient_balance') {
      const dedupeKey = kakaoDedupeKey(storeId, state, [today])
      kakao([{ storeId, event: state, dedupeKey }])
      return
    }
    const reason = state === 'margin_low' ? marginOf(row) : reasons[state]
    if (reason === undefined || now - at > DAY) return
    const line = lines().find((one) => one.storeId === storeId && one.orderNo === orderNo)
    kakao([
      {
        storeId,
        event: 'auto_order_failure',
        orderNo,
        productName: line?.productName.slice(0, 200),
        reason,
        dedupeKey: kakaoDedupeKey(storeId, 'auto_order_failure', [orderNo, state]),
      },
    ])
  }
}
