import type { StoreCollection } from '../../shared/orders/snapshot'
import { storesByTitle } from '../../shared/stores/stores'
import { element } from '../ui/elements'
import { checkbox } from '../ui/fields'
import { repaint } from '../ui/repaint'

const KEYS = '/ 검색 · r 수집 · j/k 또는 ↑/↓ 행 이동 · Enter 상세 · Esc 닫기 · 1~9 할 일'

interface ToolbarParts {
  search: (text: string) => void
  chooseStore: (storeId: string) => void
  hidePurchased: (hide: boolean) => void
  /** Leads from the search field to the first order found. */
  toOrders: () => void
}

export function boardToolbar({ search, chooseStore, hidePurchased, toOrders }: ToolbarParts) {
  const bar = element('div', undefined, 'board-toolbar')
  const searchField = element('input')
  searchField.type = 'search'
  searchField.placeholder = '주문번호 · 상품 · 주문자 / 수취인 검색'
  searchField.ariaLabel = '주문 검색'
  searchField.addEventListener('input', () => search(searchField.value))
  searchField.addEventListener('keydown', (event) => {
    if (event.isComposing || !['ArrowDown', 'Enter'].includes(event.key)) return
    event.preventDefault()
    toOrders()
  })

  const storeField = element('select')
  storeField.ariaLabel = '스토어 선택'
  storeField.addEventListener('change', () => chooseStore(storeField.value))

  const toggle = checkbox('')
  const toggleText = toggle.label.querySelector('span')
  toggle.box.ariaLabel = '구매확정 숨기기'
  toggle.box.addEventListener('change', () => hidePurchased(toggle.box.checked))

  const help = element('span', '?', 'keys-help')
  help.tabIndex = 0
  help.role = 'img'
  help.title = help.ariaLabel = KEYS
  bar.append(searchField, storeField, toggle.label, help)

  let listed = ''
  return {
    element: bar,
    searchField,
    showStores(stores: readonly StoreCollection[], chosen: string) {
      const entries = [{ storeId: '', title: '전체 스토어' }, ...storesByTitle(stores)]
      const list = JSON.stringify(entries.map(({ storeId, title }) => [storeId, title]))
      // Replacing the options would close the list while the seller has it open.
      repaint(bar, () => {
        if (list !== listed)
          storeField.replaceChildren(...entries.map(({ storeId, title }) => new Option(title, storeId)))
        listed = list
        if (storeField.value !== chosen) storeField.value = chosen
      })
    },
    /** `count` is the number of orders that the checkbox hides. */
    showPurchased(count: number, hidden: boolean) {
      toggle.label.hidden = count === 0
      toggle.box.checked = hidden
      if (toggleText) toggleText.textContent = `구매확정 ${count}건 숨기기`
    },
  }
}
