import { groupBy } from '../../shared/base/lists'
import { DAY, nextKoreanDay } from '../../shared/base/time'
import type { LocalNotice } from '../../shared/notices/notice-record'
import type { OrderLine } from '../../shared/orders/order-line'
import { lineKey } from '../../shared/orders/order-view'
import { LOOKBACK_DAYS } from '../../shared/orders/snapshot'
import { lineFlags } from '../../shared/orders/workboard'
import type { Clock } from '../base/clock'
import type { NewsDeps } from './news'

interface LeavingOrdersDeps {
  clock: Pick<Clock, 'now'>
  lines: () => readonly OrderLine[]
  told: NewsDeps['told']
  isOwn: NewsDeps['isOwn']
  notice: (notices: LocalNotice[]) => void
}

/**
 * Older orders are not collected any more. On the last day of one that still waits for the seller they hear of it once:
 * from then on only the marketplace shows it.
 */
export function tellOfLeavingOrders({ clock, lines, told, isOwn, notice }: LeavingOrdersDeps) {
  const now = clock.now()
  // All of a day at once, or a shop that leaves several lying would hear of each at another hour.
  const paidBefore = nextKoreanDay(now) - (LOOKBACK_DAYS - 1) * DAY
  const keyOf = (line: OrderLine) => `leaving:${lineKey(line)}`
  const leaving = lines().filter(
    (line) =>
      (line.paidAt ?? line.orderedAt) < paidBefore &&
      lineFlags(line).actionable &&
      !line.sentByMarket &&
      isOwn(line.storeId) &&
      !told.has(keyOf(line)),
  )
  for (const [storeId, own] of groupBy(leaving, (line) => line.storeId)) {
    const orders = [...new Set(own.map(({ orderNo }) => orderNo))]
    const [first] = own
    if (first === undefined) continue
    const others = orders.length > 1 ? ` 외 ${orders.length - 1}건` : ''
    notice([
      {
        notificationId: keyOf(first),
        createdAt: now,
        handler: 'human',
        type: 'order-leaving',
        title: `내일부터 목록에 없는 미처리 주문 ${orders.length}건`,
        body: `${first.storeTitle} · 주문 …${first.orderNo.slice(-6)}${others} — 결제한 지 ${LOOKBACK_DAYS}일이 지난 주문은 주문관리에 나오지 않습니다. 오늘 처리하거나 판매자센터에서 확인하세요.`,
        storeId,
        orderSeverity: 'important',
      },
    ])
    told.add(...own.map(keyOf))
  }
}
