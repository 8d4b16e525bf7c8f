import type { InquiryStoreState } from '../../shared/inquiries/inquiry-record'
import { retryNotice } from '../orders/collect-progress-panel'
import { element, mark } from '../ui/elements'

type Row = Pick<InquiryStoreState, 'storeId' | 'title' | 'state' | 'message' | 'retryAt'>

/** One line for each store whose inquiries could not be read. */
export function storeTroubles() {
  const list = element('ul', undefined, 'inquiry-troubles scroll')
  list.ariaLabel = '문의 수집 상태'
  // Can be focused, so that the keyboard can scroll it when there are many stores.
  list.tabIndex = 0
  return {
    element: list,
    update(shown: { stores: readonly Row[] } | undefined, storeId: string | undefined, running: boolean) {
      const lines = (shown?.stores ?? [])
        .filter((store) => store.state !== 'ok' && (!storeId || store.storeId === storeId))
        .map((store) => {
          const line = element('li')
          line.append(mark('alert'), element('span', textOf(store, running)))
          return line
        })
      list.hidden = lines.length === 0
      list.replaceChildren(...lines)
    },
  }
}

function textOf({ title, state, message, retryAt }: Row, running: boolean): string {
  const isRetried = state === 'error' && retryAt !== undefined && !running
  const reason = message || (state === 'logged-out' ? '로그인 필요' : '수집 오류')
  return `${title} · ${isRetried ? retryNotice('문의 수집', retryAt) : reason}`
}
