import type { StoreListRow } from '../../shared/stores/store-record'
import { filterPreConvertedOrders, preAddNoticeDismissed } from '../../shared/stores/stores'
import type { OrderLine } from '../../shared/orders/order-line'
import { lineKey } from '../../shared/orders/order-view'
import type { OrdersSnapshot, StoreCollection, StoreCollectionState } from '../../shared/orders/snapshot'
import { button, element, mark } from '../ui/elements'
import { keyedList } from '../ui/keyed-list'
import { tag } from '../ui/repaint'
import { retryNotice } from './collect-progress-panel'

const DISMISSED_KEY = 'orders.preAddDismissed'

function dismissedOrders(): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(DISMISSED_KEY) ?? '[]')
    return Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string') : []
  } catch {
    return []
  }
}

/** Lists orders that were paid before their store was added here: automatic ordering skips them. */
export function preAddBanner(open: (line: OrderLine) => void) {
  const banner = element('section', undefined, 'pre-add')
  banner.hidden = true
  const heading = element('h2')
  const orders = element('div', undefined, 'pre-add-orders in-row')
  const text =
    '스토어를 앱에 추가하기 전에 결제된 주문이라 자동 발주되지 않습니다. 직접 발주하면 이 안내는 사라집니다.'
  let listed: string[] = []
  const close = button('×', () => {
    localStorage.setItem(DISMISSED_KEY, JSON.stringify(listed))
    banner.hidden = true
  })
  close.className = 'quiet'
  close.ariaLabel = '안내 닫기'
  close.title = '닫기 (새 주문이 생기면 다시 보입니다)'
  banner.append(heading, close, element('p', text), orders)
  const show = keyedList<OrderLine>(orders, {
    key: lineKey,
    signature: ({ productName, storeTitle }) => JSON.stringify([productName, storeTitle]),
    draw(line) {
      const text = `주문 …${line.orderNo.slice(-6)} · ${line.productName} (${line.storeTitle})`
      const made = button('', () => open(line))
      made.append(element('span', text, 'cut'))
      made.title = text
      return made
    },
  })
  return {
    element: banner,
    update(snapshot: OrdersSnapshot | undefined, stores: readonly StoreListRow[]) {
      const converted = new Map(
        stores.flatMap(({ storeId, convertedAt }) =>
          storeId && convertedAt !== undefined && Number.isFinite(convertedAt)
            ? [[storeId, convertedAt]]
            : [],
        ),
      )
      const lines = filterPreConvertedOrders(snapshot?.orders ?? [], converted)
      listed = lines.map(({ productOrderNo }) => productOrderNo)
      banner.hidden = lines.length === 0 || preAddNoticeDismissed(listed, dismissedOrders())
      heading.textContent = `앱 추가 전 결제·미발주 ${lines.length}건 — 직접 확인`
      show(banner.hidden ? [] : lines)
    },
  }
}

const stateTexts: Readonly<Record<StoreCollectionState, string>> = {
  ok: '',
  'logged-out': '로그인 필요',
  'wrong-account': '다른 계정',
  skipped: '로그인 창 열림',
  error: '수집 오류',
}

/** Why a store's last collection failed. */
export function storeErrorText(
  { title, state, message, retryAt, ownerclan }: StoreCollection,
  running: boolean,
  now = Date.now(),
): string | undefined {
  if (state === 'ok' && (ownerclan === undefined || ownerclan.state === 'ok')) return undefined
  const retry =
    retryAt === undefined || running
      ? ''
      : retryNotice(state === 'error' ? '주문 조회' : '오너클랜 조회', retryAt, now)
  const center = state === 'ok' ? '' : message || stateTexts[state]
  const supplier = ownerclan?.message ?? ''
  const named = supplier === '' || supplier.startsWith('오너클랜') ? supplier : `오너클랜 ${supplier}`
  return `${title}: ${[retry, center, named].filter(Boolean).join(' · ')}`
}

/** One line for each store whose last collection is incomplete. A click opens the stores page. */
export function storeErrors(openStores: () => void) {
  const list = element('div', undefined, 'store-errors scroll')
  const show = keyedList<{ storeId: string; text: string }>(list, {
    key: ({ storeId }) => storeId,
    signature: ({ text }) => text,
    draw({ storeId, text }) {
      const line = tag(button('', openStores), storeId)
      line.className = 'quiet store-error'
      line.append(mark('alert'), element('span', text, 'cut'))
      line.title = text
      return line
    },
  })
  return {
    element: list,
    update(snapshot: OrdersSnapshot | undefined) {
      const lines = (snapshot?.stores ?? []).flatMap((store) => {
        const text = storeErrorText(store, snapshot?.running === true)
        return text === undefined ? [] : [{ storeId: store.storeId, text }]
      })
      list.hidden = lines.length === 0
      show(lines)
    },
  }
}
