import { briefProgress } from '../../shared/orders/collect-progress-texts'
import { orderStatusCounts } from '../../shared/orders/order-status'
import { isAnyRead, type ShownOrder, shownOrders } from '../../shared/orders/shown-orders'
import { purchaseHidden, type SortField, sortGroups } from '../../shared/orders/order-view'
import {
  filterOrderGroups,
  type OrderBoardSelection,
  workCounts,
  workFilters,
} from '../../shared/orders/workboard'
import { isAppManaged } from '../../shared/stores/stores'
import { type Home, type HomePage, pagePanel } from '../frame/home-parts'
import { inquiryChip } from '../frame/inquiry-chip'
import { isDialogOpen } from '../ui/dialogs/dialogs'
import { button, element } from '../ui/elements'
import { clockTime } from '../ui/formats'
import { guideLink } from '../ui/guide-link'
import { holdFocus } from '../ui/dialogs/hold-focus'
import { onNewDay } from '../ui/new-day'
import { afterPress } from '../ui/repaint'
import { shortcutKey } from '../ui/shortcut-key'
import { statusCounters, workChips } from './board-filters'
import { preAddBanner, storeErrors } from './board-notices'
import { bulkBar } from './actions/bulk-bar'
import { bulkDialog } from './actions/bulk-dialog'
import { boardToolbar } from './board-toolbar'
import { collectProgressPanel } from './collect-progress-panel'
import { detailPane } from './detail-pane'
import { freshOrders } from './fresh-orders'
import { noOrders } from './no-orders'
import { orderTable, type Sorting } from './order-table'

const HIDE_KEY = 'orders.hidePurchaseDecided'

/** The work board: the orders of all stores, with filters for what needs to be done. */
export function ordersPage(home: Home): HomePage {
  const { isCurrent, data, collect } = home
  let groups: readonly ShownOrder[] = []
  let visible: readonly ShownOrder[] = []
  const fresh = freshOrders()

  let selection: OrderBoardSelection = { kind: 'work', id: 'all' }
  let storeId = ''
  let query = ''
  let hidePurchased = localStorage.getItem(HIDE_KEY) !== 'false'
  let sorting: Sorting = { field: 'urgency', ascending: true }

  /** The keys of the ticked orders. They stay ticked while a filter hides them, but nothing is done with them then. */
  const ticked = new Set<string>()

  let active = false
  /** The key of the order that the keyboard commands act on. */
  let focused: string | undefined
  /** The one that took its place when it was done and left the list. The keys go on from there. */
  let successor: string | undefined
  /** It was opened from the banner, and the list may not hold it. */
  let isAside = false

  const panel = pagePanel('orders')
  const details = detailPane(home, {
    isShown: () => active,
    detailClosed: () => table.refresh(),
    takeFocus: () => focusRow(focusedGroup()),
  })
  const heading = element('div', undefined, 'board-heading')
  const period = element('span', undefined, 'muted')
  const collectButton = button('↻', collect)
  collectButton.className = 'quiet collect'
  collectButton.title = '지금 전체 수집 (r) — 주문·오너클랜 상태·상품 현황'
  collectButton.ariaLabel = '지금 수집'
  const periodLine = element('p')
  periodLine.append(period, collectButton)
  const inquiries = inquiryChip(home)
  heading.append(periodLine, inquiries.element, guideLink('order-manual'))
  /** Set while a collection runs: the button is disabled then and loses the focus. */
  let giveBackFocus: (() => void) | undefined

  const progress = collectProgressPanel('주문')
  const banner = preAddBanner(({ storeId, productOrderNo }) => {
    const group = groups.find(({ lines }) =>
      lines.some((line) => line.storeId === storeId && line.productOrderNo === productOrderNo),
    )
    if (group === undefined) return
    showDetail(group)
    isAside = true
  })
  const chips = workChips(choose)
  const counters = statusCounters(choose)
  const toolbar = boardToolbar({
    search(text) {
      query = text
      redraw()
    },
    chooseStore(id) {
      storeId = id
      redraw()
    },
    hidePurchased(hide) {
      hidePurchased = hide
      localStorage.setItem(HIDE_KEY, String(hide))
      redraw()
    },
    toOrders: () => focusRow(visible[0]),
  })
  const nothing = noOrders(
    () => searchAll(query),
    () => home.go('stores', { add: true }),
  )
  const errors = storeErrors(() => home.go('stores'))
  const table = orderTable({
    sorting: () => sorting,
    sort,
    focused: () => ({ key: focused, open: details.isOpen() }),
    choose: showDetail,
    isTicked: (key) => ticked.has(key),
    tick(groups, isTicked) {
      for (const { key } of groups) {
        if (isTicked) ticked.add(key)
        else ticked.delete(key)
      }
      table.refresh()
      showTicked()
    },
    empty: nothing.element,
  })
  const bulk = bulkBar(data.marketOf, bulkDialog, () => {
    ticked.clear()
    table.refresh()
    showTicked()
  })
  panel.classList.add('workboard')
  panel.append(
    heading,
    progress.element,
    banner.element,
    chips.element,
    counters.element,
    toolbar.element,
    errors.element,
    table.element,
    bulk.element,
  )

  /** `keep` keeps the scroll position: for new data, not for a new filter. */
  function redraw(keep = false) {
    const snapshot = data.orders
    const now = Date.now()
    const collections = snapshot?.stores ?? []
    if (!collections.some((store) => store.storeId === storeId)) storeId = ''
    updateBanner()
    showPeriod()
    progress.update(snapshot)
    toolbar.showStores(collections, storeId)
    errors.update(snapshot)

    // The text search is slow, so it runs once: all counts and the list use its result.
    const found = filterOrderGroups(groups, { kind: 'status', id: 'all' }, storeId, query, false, now)
    const isKnown = isAnyRead(snapshot, storeId)
    chips.update(isKnown ? workCounts(found) : undefined, selection)
    counters.update(isKnown ? orderStatusCounts(snapshot, found, storeId, now) : {}, selection)

    const seen = visible
    const matching = filterOrderGroups(found, selection, '', '', false, now, fresh.keys())
    const filter = selection.kind === 'status' ? selection.id : 'all'
    const purchased = matching.filter((group) => purchaseHidden(group, true, filter)).length
    toolbar.showPurchased(selection.kind === 'status' ? purchased : 0, hidePurchased)
    visible = sortGroups(
      matching.filter((group) => !purchaseHidden(group, hidePurchased, filter)),
      sorting.field,
      sorting.ascending,
    )
    if (focusedGroup() === undefined) {
      if (focused !== undefined) successor = keep ? successorIn(seen) : undefined
      focused = undefined
      details.close()
    }
    if (keep && ticked.size > 0) untickFinished(seen)
    showTicked()
    if (visible.length === 0) {
      const isSearch = query.trim() !== ''
      nothing.explain({
        hasStore: !data.isListed || data.stores.some(isAppManaged),
        snapshot,
        isWork: selection.kind === 'work' && !groups.some(({ flags }) => flags.actionable),
        isSearch,
        elsewhere: isSearch
          ? filterOrderGroups(groups, { kind: 'status', id: 'all' }, '', query, false, now).length
          : 0,
      })
    }
    table.update(visible, keep)
    showFocused()
  }

  /** `seen`: the list as it was when the focused order stood in it. */
  function successorIn(seen: readonly ShownOrder[]): string | undefined {
    const left = new Set(visible.map(({ key }) => key))
    const place = seen.findIndex(({ key }) => key === focused)
    return seen.slice(place + 1).find(({ key }) => left.has(key))?.key
  }

  /** What was ticked for is done when new data take the order out of the list. The tick must not count elsewhere. */
  function untickFinished(seen: readonly ShownOrder[]) {
    const left = new Set(visible.map(({ key }) => key))
    for (const { key } of seen) if (!left.has(key)) ticked.delete(key)
  }

  function showTicked() {
    const isTicked = ({ key, readAt }: ShownOrder) => readAt === undefined && ticked.has(key)
    const all = ticked.size === 0 ? [] : groups.filter(isTicked)
    if (all.length < ticked.size) {
      ticked.clear()
      for (const { key } of all) ticked.add(key)
    }
    const chosen = ticked.size === 0 ? [] : visible.filter(isTicked)
    bulk.update(chosen, ticked.size - chosen.length)
  }

  function updateBanner() {
    banner.update(data.orders, data.stores, home.settings)
  }

  function showPeriod() {
    const snapshot = data.orders
    const time = (at?: number) => (at === undefined ? '—' : clockTime(at))
    const tail = snapshot?.running
      ? briefProgress(snapshot.progress)
      : snapshot?.manualOnly
        ? '자동 수집은 자동 처리 담당 PC에서 합니다 · 새로고침으로 직접 가져오세요'
        : `다음 ${time(snapshot?.nextRunAt)}`
    period.textContent = `최근 30일 · ${time(snapshot?.collectedAt)} 수집 · ${tail}`
    const busy = snapshot === undefined || snapshot.running
    if (busy) giveBackFocus ??= holdFocus(periodLine)
    collectButton.disabled = busy
    if (!busy) {
      giveBackFocus?.()
      giveBackFocus = undefined
    }
    collectButton.classList.toggle('spinning', snapshot?.running === true)
  }

  function sort(field: SortField) {
    const ascending = field === sorting.field ? !sorting.ascending : field === 'dueAt'
    sorting = { field, ascending }
    redraw()
  }

  function choose(next: OrderBoardSelection) {
    selection = next
    focused = successor = undefined
    details.close()
    redraw()
  }

  function focusedGroup() {
    const isFocused = ({ key }: ShownOrder) => key === focused
    return visible.find(isFocused) ?? (isAside ? groups.find(isFocused) : undefined)
  }

  function showDetail(group: ShownOrder) {
    focused = group.key
    isAside = false
    details.open(group)
    table.reveal(group.key)
  }

  /** Open details follow the focused order. */
  function showFocused() {
    const group = focusedGroup()
    if (details.isOpen() && group !== undefined) details.update(group)
  }

  function focusRow(group: ShownOrder | undefined) {
    if (group === undefined) return
    focused = group.key
    isAside = false
    showFocused()
    table.reveal(group.key)?.focus({ preventScroll: true })
  }

  /** The order below or above the focused one. Where that can't be seen, the keys begin at what can. */
  function neighbour(step: 1 | -1) {
    const start = focused ?? successor
    const place = visible.findIndex(({ key }) => key === start)
    const seen = table.inView()
    if (seen.some(({ key }) => key === start)) {
      const next = focused === undefined && step === 1 ? place : place + step
      return visible[next] ?? visible[place]
    }
    if (step === 1) return seen[0]
    return place < 0 && !table.isScrolled() ? visible.at(-1) : seen.at(-1)
  }

  function keydown(event: KeyboardEvent) {
    if (!isCurrent() || !active || isDialogOpen() || pressesButton(event)) return
    const key = shortcutKey(event)
    const filter = /^[1-9]$/.test(key) ? workFilters[Number(key) - 1] : undefined
    const current = focusedGroup()
    if (key === 'Escape') {
      details.leave()
      return
    }
    if (key === '/') toolbar.searchField.focus()
    else if (key === 'r') collect()
    else if (filter !== undefined) choose({ kind: 'work', id: filter.id })
    else if (key === 'j' || key === 'ArrowDown') focusRow(neighbour(1))
    else if (key === 'k' || key === 'ArrowUp') focusRow(neighbour(-1))
    else if (key === 'Enter' && current !== undefined) showDetail(current)
    else return
    event.preventDefault()
  }

  redraw()
  const takeNews = () => redraw(true)
  const leaveNews = kovela.orders.onNews(fresh.add)
  onNewDay(isCurrent, () => afterPress(takeNews))

  /** Searches the orders of all states, and of all stores if none is given. */
  function searchAll(text: string, id = '') {
    storeId = id
    query = toolbar.searchField.value = text
    hidePurchased = false
    selection = { kind: 'status', id: 'all' }
    redraw()
    toolbar.searchField.focus()
  }

  return {
    id: 'orders',
    panel,
    header: heading,
    open({ filter, storeId: id, orderNo }) {
      active = true
      details.hideOrShow()
      if (filter !== undefined) {
        // A notice is about all stores, and what it tells of must not hide behind an earlier search.
        storeId = query = toolbar.searchField.value = ''
        choose({ kind: 'status', id: filter })
      } else if (id !== undefined && orderNo !== undefined) searchAll(orderNo, id)
    },
    leave() {
      active = false
      details.hideOrShow()
    },
    orders(initial) {
      fresh.take(data.orders, initial)
      groups = data.orders === undefined ? [] : shownOrders(data.orders)
      details.clearNotice()
      afterPress(takeNews)
    },
    // An empty list tells whether there is a store.
    stores: () => afterPress(visible.length > 0 ? updateBanner : takeNews),
    inquiries: inquiries.showCount,
    keydown,
    end: leaveNews,
  }
}

/** Enter on a focused button presses that button instead. */
const pressesButton = ({ key, target }: KeyboardEvent) =>
  key === 'Enter' && target instanceof Element && target.closest('button, summary') !== null
