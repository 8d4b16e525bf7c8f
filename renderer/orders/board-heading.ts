import { briefProgress } from '../../shared/orders/collect-progress-texts'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import type { Home } from '../frame/home-parts'
import { inquiryChip } from '../frame/inquiry-chip'
import { holdFocus } from '../ui/dialogs/hold-focus'
import { button, element } from '../ui/elements'
import { clockTime } from '../ui/formats'
import { guideLink } from '../ui/guide-link'

/** Says how new the orders are, and collects them anew. */
export function boardHeading(home: Home) {
  const heading = element('div', undefined, 'board-heading')
  const period = element('span', undefined, 'muted')
  const collect = button('↻', home.collect)
  collect.className = 'quiet collect'
  collect.title = '지금 전체 수집 (r) — 주문·오너클랜 상태·상품 현황'
  collect.ariaLabel = '지금 수집'
  const line = element('p')
  line.append(period, collect)
  const inquiries = inquiryChip(home)
  heading.append(line, inquiries.element, guideLink('order-manual'))
  /** Set while a collection runs: the button is disabled then and loses the focus. */
  let giveBackFocus: (() => void) | undefined
  return {
    element: heading,
    showInquiries: inquiries.showCount,
    update(snapshot: OrdersSnapshot | undefined) {
      const { isLoggedOut } = home.data
      period.textContent = periodText(snapshot, isLoggedOut)
      collect.hidden = isLoggedOut
      const busy = snapshot === undefined || snapshot.running
      if (busy) giveBackFocus ??= holdFocus(line)
      collect.disabled = busy
      if (!busy) {
        giveBackFocus?.()
        giveBackFocus = undefined
      }
      collect.classList.toggle('spinning', snapshot?.running === true)
    },
  }
}

function periodText(snapshot: OrdersSnapshot | undefined, isLoggedOut: boolean) {
  const time = (at?: number) => (at === undefined ? '—' : clockTime(at))
  const last = `최근 30일 · ${time(snapshot?.collectedAt)} 수집`
  if (isLoggedOut) return last
  const next = snapshot?.running
    ? briefProgress(snapshot.progress)
    : snapshot?.manualOnly
      ? '자동 수집은 자동 처리 담당 PC에서 합니다 · ↻ 버튼으로 직접 가져오세요'
      : `다음 ${time(snapshot?.nextRunAt)}`
  return `${last} · ${next}`
}
