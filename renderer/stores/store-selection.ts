import type { StoreListRow } from '../../shared/stores/store-record'
import { supportsOrderProcessing } from '../../shared/stores/store-switches'
import { isAppManaged } from '../../shared/stores/stores'
import { ask } from '../ui/bridge'
import { button, element } from '../ui/elements'

/** Where the local storage keeps the last chosen store: the stores and products pages open with the same one. */
export const SELECTED_STORE = 'kovela.selectedStore'

/** The stores that the application can work on. */
export const workStores = (rows: readonly StoreListRow[]): StoreListRow[] =>
  rows.filter((row) => row.storeId && isAppManaged(row) && supportsOrderProcessing(row))

export interface StoreSelection {
  reload: () => Promise<void>
  selected: () => string | undefined
  select: (storeId: string) => void
  stores: () => readonly StoreListRow[]
}

/** Keeps the choice of the store that a page works on. The page itself draws what there is to choose from. */
export function storeSelection(
  /** Shows the reason when there is nothing to choose. */
  message: HTMLElement,
  isCurrent: () => boolean,
  changed: (row: StoreListRow) => void,
  /** May refuse to leave the chosen store. */
  beforeChange?: () => boolean,
  /** The store to begin with. */
  prefer?: string,
): StoreSelection {
  let stores: readonly StoreListRow[] = []
  let chosen: string | undefined
  let wanted = prefer
  let request = 0

  const rowOf = (storeId: string) => stores.find((row) => row.storeId === storeId)

  function choose(row: StoreListRow) {
    chosen = row.storeId
    localStorage.setItem(SELECTED_STORE, row.storeId)
    changed(row)
  }

  async function reload() {
    const turn = ++request
    const answer = await ask(kovela.stores.list())
    if (!isCurrent() || turn !== request) return
    message.replaceChildren()
    if (!answer.ok) {
      message.append(element('p', answer.error.message, 'error'), button('다시 시도', reload))
      return
    }
    stores = workStores(answer.data)
    const first = rowOf(wanted ?? '') ?? rowOf(localStorage.getItem(SELECTED_STORE) ?? '') ?? stores[0]
    wanted = chosen = undefined
    if (first) choose(first)
    else message.append(element('p', '연결된 스토어가 없습니다.', 'muted'))
  }

  void reload()
  return {
    reload,
    selected: () => chosen,
    select(storeId) {
      if (storeId === chosen) return
      if (chosen !== undefined && beforeChange !== undefined && !beforeChange()) return
      const row = rowOf(storeId)
      if (row) {
        choose(row)
        return
      }
      // It was added elsewhere since the list was read.
      wanted = storeId
      void reload()
    },
    stores: () => stores,
  }
}
