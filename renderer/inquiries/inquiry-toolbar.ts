/*
 * Builds the bar that narrows the inquiry list by text, store and kind. The fields themselves hold
 * the state: `filter` reads them afresh at each call, and every edit runs `changed`, after which
 * the caller can read the new filter. The store list has no options until `showStores` fills it,
 * and it is rebuilt only when the ids, titles or their order differ from the last time.
 */
import type { InquiryFilter } from '../../shared/inquiries/inquiry-list'
import type { InquiryStoreState } from '../../shared/inquiries/inquiry-record'
import { storesByTitle } from '../../shared/stores/stores'
import { element } from '../ui/elements'
import { repaint } from '../ui/repaint'

const kinds = [
  ['', '모든 문의'],
  ['product', '상품문의'],
  ['customer', '주문문의'],
] as const

function choiceList(label: string, title: string, changed: () => void) {
  const field = element('select')
  field.ariaLabel = label
  field.title = title
  field.addEventListener('change', changed)
  return field
}

/** What the list is narrowed to. `changed` is called after every change. */
export function inquiryToolbar(changed: () => void) {
  const bar = element('div', undefined, 'inquiry-toolbar')
  const storeField = choiceList('문의 스토어 필터', '스토어 선택', changed)
  const kindField = choiceList('문의 유형 필터', '문의 유형', changed)
  kindField.append(...kinds.map(([value, text]) => new Option(text, value)))
  const search = element('input')
  search.type = 'search'
  search.ariaLabel = '문의 검색'
  search.placeholder = '문의 검색 (상품명, 문의 내용, 고객 아이디, 주문번호)'
  search.addEventListener('input', changed)
  search.addEventListener('keydown', (event) => {
    // An Escape during the composition of a character must not clear the text, and in an empty box
    // the key keeps its usual effect.
    if (event.key !== 'Escape' || event.isComposing || search.value === '') return
    event.preventDefault()
    search.value = ''
    changed()
  })
  bar.append(search, storeField, kindField)

  let listed = ''
  return {
    element: bar,
    search,
    // The empty value of 모든 문의 is kept from matching, so that choice gives `undefined`, while 상품문의
    // gives 'product'.
    filter: (): InquiryFilter => ({
      storeId: storeField.value,
      kind: kinds.find(([value]) => value !== '' && value === kindField.value)?.[0] || undefined,
      query: search.value,
    }),
    showStores(read: readonly Pick<InquiryStoreState, 'storeId' | 'title'>[]) {
      const stores = storesByTitle(read)
      const list = JSON.stringify(stores.map(({ storeId, title }) => [storeId, title]))
      if (list === listed) return
      // Replacing the options would close the list while the seller has it open.
      repaint(bar, () => {
        const chosen = storeField.value
        listed = list
        storeField.replaceChildren(
          new Option('모든 스토어', ''),
          ...stores.map(({ storeId, title }) => new Option(title, storeId)),
        )
        // A chosen store that is gone falls back to all stores. Setting a value fires no change
        // event, so the caller is told by hand.
        storeField.value = stores.some(({ storeId }) => storeId === chosen) ? chosen : ''
        if (storeField.value !== chosen) changed()
      })
    },
  }
}
