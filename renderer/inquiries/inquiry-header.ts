import { isCounted, shownInquiries } from '../../shared/inquiries/inquiry-list'
import type { InquiriesSnapshot } from '../../shared/inquiries/inquiry-record'
import { briefProgress } from '../../shared/orders/collect-progress-texts'
import { holdFocus } from '../ui/dialogs/hold-focus'
import { button, element } from '../ui/elements'
import { clockTime, figure } from '../ui/formats'
import { markTabs } from '../ui/hooks'

export type InquiryTab = 'open' | 'answered'

interface HeaderParts {
  choose: (tab: InquiryTab) => void
  collect: () => void
}

/** The two lists to choose from, and when the inquiries were collected. */
export function inquiryHeader({ choose, collect }: HeaderParts) {
  const header = element('header', undefined, 'inquiries-header')
  const tabs = element('div', undefined, 'inquiry-tabs')
  tabs.role = 'group'
  tabs.ariaLabel = '문의 보기'
  markTabs(tabs)
  const open = button('', () => choose('open'))
  const answered = button('답변 완료 7일', () => choose('answered'))
  tabs.append(open, answered)

  const line = element('p')
  const text = element('span', undefined, 'muted cut')
  const collectButton = button('', collect)
  collectButton.className = 'quiet'
  collectButton.title = '판매자센터에서 새 문의를 지금 가져옵니다'
  const arrow = element('span', '↻', 'turning')
  arrow.ariaHidden = 'true'
  collectButton.append(arrow, '지금 수집')
  line.append(text, collectButton)
  header.append(tabs, line)

  /** Set while a collection runs: the button is disabled then and loses the focus. */
  let giveBackFocus: (() => void) | undefined
  return {
    element: header,
    /** `hasSt11`: the seller also has stores there, whose inquiries are not read here. */
    update(snapshot: InquiriesSnapshot | undefined, tab: InquiryTab, hasSt11: boolean) {
      const count = element('strong', isCounted(snapshot) ? figure(shownInquiries(snapshot).length) : '—')
      open.replaceChildren('미답변 ', count)
      open.ariaPressed = String(tab === 'open')
      answered.ariaPressed = String(tab === 'answered')

      const running = snapshot?.running === true
      const at = snapshot?.collectedAt
      const mode = snapshot?.manualOnly
        ? '자동 수집은 자동 처리 담당 PC에서 합니다 · 지금 수집으로 직접 가져오세요'
        : '1시간마다 자동 수집'
      text.textContent = [
        ...(running ? [briefProgress(snapshot.progress)] : []),
        `마지막 수집 ${at === undefined ? '—' : clockTime(at)}`,
        mode,
        ...(hasSt11 ? ['11번가 문의 제외'] : []),
      ].join(' · ')
      text.title = text.textContent
      if (running) giveBackFocus ??= holdFocus(line)
      collectButton.disabled = running
      collectButton.classList.toggle('spinning', running)
      if (!running) {
        giveBackFocus?.()
        giveBackFocus = undefined
      }
    },
  }
}
