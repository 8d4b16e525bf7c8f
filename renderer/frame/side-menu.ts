/*
 * Builds the side menu, its fold button and the page tabs, and redraws them from `navigation` and
 * a fresh NavContext. Folding and the open list of stores are the two states kept here; page,
 * counts and stores are asked for anew at each drawing. Clicks on pages and stores only call `go`,
 * and the menu shows the outcome when `showPage` or `any` is called. Nothing is drawn before the
 * first of these calls.
 */
import { button, element, mark, type MarkState } from '../ui/elements'
import { figure } from '../ui/formats'
import { guideNavLink } from '../ui/guide-link'
import { markTabs } from '../ui/hooks'
import { icon } from '../ui/icons'
import { chosenInView, repaint, tag } from '../ui/repaint'
import type { Home } from './home-parts'
import {
  type NavContext,
  type NavGroup,
  type NavItem,
  navigation,
  type PageId,
  pageTitles,
  type StoreNavEntry,
} from './nav-config'

const FOLDED_KEY = 'kovela.navCollapsed'
/** In a narrower window the menu folds by itself: beside it, an order's steps and details would not fit. */
const NARROW = '(width < 1110px)'

/** `onFolded` is called at the start and whenever the menu is folded or unfolded. */
export function sideMenu({ data, currentPage, go }: Home, onFolded: (folded: boolean) => void) {
  // A leftover: whether the list of stores is open is not remembered.
  localStorage.removeItem('kovela.storeSubmenuOpen')
  // Unfolded unless 'true' was stored, so also at the very first start.
  let folded = localStorage.getItem(FOLDED_KEY) === 'true'
  const narrow = matchMedia(NARROW)
  /** Set while the seller has unfolded the menu of a narrow window. This isn't remembered. */
  let openInNarrow = false
  const isFolded = () => (narrow.matches ? !openInNarrow : folded)
  /** Undefined while the list of stores opens and closes by itself: it is open when a store needs something. */
  let storesOpen: boolean | undefined
  const menu = element('nav', undefined, 'side-menu')
  menu.ariaLabel = '업무 메뉴'
  const list = element('div', undefined, 'nav-list scroll')
  const foot = element('div', undefined, 'nav-foot')
  menu.append(tag(list, 'nav-list'), foot)
  // The selector relies on the class and the pressed state that `drawStore` sets.
  const revealChosen = chosenInView(list, '.nav-store[aria-pressed="true"]')
  const toggle = button('', toggleNavigation)
  toggle.className = 'quiet menu-toggle'
  toggle.ariaLabel = '메뉴 접기/펼치기'
  toggle.append(icon('sidebar'))
  /** The pages of the current group, for groups that have tabs. */
  const tabs = element('div', undefined, 'page-tabs')
  tabs.role = 'group'
  tabs.ariaLabel = '영역 화면'
  markTabs(tabs)

  function toggleNavigation() {
    // Leaves the stored choice alone, so a wide window comes back as the seller left it.
    if (narrow.matches) openInNarrow = !openInNarrow
    else {
      folded = !folded
      localStorage.setItem(FOLDED_KEY, String(folded))
    }
    showFolded()
  }

  function takeWidth() {
    // Crossing the width in either direction forgets the temporary unfolding, so a narrow window
    // starts folded each time.
    openInNarrow = false
    showFolded()
  }

  function showFolded() {
    const isNowFolded = isFolded()
    toggle.ariaExpanded = String(!isNowFolded)
    toggle.title = isNowFolded ? '메뉴 펼치기 ([)' : '메뉴 접기 ([)'
    onFolded(isNowFolded)
    revealChosen()
  }

  function renderNavigation() {
    repaint(menu, () => {
      // True on the stores page only, the one page on which a store can be selected.
      const known = data.navContext(currentPage() === 'stores')
      // Each group is drawn once and then goes either to the list or to the foot, in the order of
      // `navigation`.
      const drawn = navigation.map((group) => ({ bottom: group.bottom, section: drawGroup(group, known) }))
      list.replaceChildren(...drawn.filter(({ bottom }) => !bottom).map(({ section }) => section))
      foot.replaceChildren(...drawn.filter(({ bottom }) => bottom).map(({ section }) => section))
    })
    revealChosen()
    // Without a group that has tabs for the current page, the bar is hidden and emptied.
    const group = navigation.find((one) => one.tabs && one.items.some(({ id }) => id === currentPage()))
    tabs.hidden = group === undefined
    tabs.replaceChildren(...(group?.items ?? []).map((item) => pressable(item.id)))
  }

  function pressable(page: PageId) {
    const made = button(pageTitles[page], () => go(page))
    made.ariaPressed = String(page === currentPage())
    return made
  }

  function drawGroup({ group, links = [], items }: NavGroup, known: NavContext) {
    const section = element('div', undefined, 'nav-group')
    if (group) section.append(element('p', group, 'nav-heading'))
    section.append(
      ...links.map(({ doc, label, icon: id }) => tag(guideNavLink(doc, label, id), `guide:${doc}`)),
    )
    for (const item of items) section.append(...drawItem(item, known))
    return section
  }

  function drawItem({ id, icon: iconId, badge, children }: NavItem, known: NavContext): HTMLElement[] {
    const label = pageTitles[id]
    const count = badge(known)
    const current = currentPage()
    // The diagnostics page has no item of its own, so the app settings are marked in its place.
    const isCurrent = id === current || (id === 'app-settings' && current === 'diagnostics')
    // While `storesOpen` is undefined the count decides: 2 troubled stores open the list, no count
    // leaves it closed. A choice by click wins until the next `showPage`.
    const open = children !== undefined && (storesOpen ?? (count ?? 0) > 0)
    const item = button('', () => {
      // The first click leads to the page. Only a click on the item of the page already shown
      // opens or closes its list.
      if (children === undefined || id !== currentPage()) go(id)
      // A folded menu has no room for the stores.
      else if (isFolded()) toggleNavigation()
      else {
        // Negates what is on screen, since `storesOpen` itself may still be undefined.
        storesOpen = !open
        renderNavigation()
      }
    })
    item.className = 'nav-item'
    item.ariaPressed = String(isCurrent)
    item.title = count === undefined ? label : `${label} · ${figure(count)}건`
    item.append(icon(iconId), element('span', label, 'nav-label'))
    if (children !== undefined) {
      item.ariaExpanded = String(open)
      item.append(icon('chevron-down'))
    }
    // 0 passes this test and is shown, as for orders that were read with none to act on.
    if (count !== undefined) item.append(element('span', figure(count), 'count'))
    // The store entries are worked out only when the list is open.
    return [tag(item, `nav:${id}`), ...(open ? [drawStores(children(known), go)] : [])]
  }

  narrow.addEventListener('change', takeWidth)
  // Calls `onFolded` before `sideMenu` has returned, so the callback cannot use the returned
  // object yet.
  showFolded()
  return {
    element: menu,
    // The media query outlives the menu element, so its listener has to be removed by hand.
    end: () => narrow.removeEventListener('change', takeWidth),
    toggle,
    tabs,
    toggleNavigation,
    showPage(page: PageId) {
      // Entering the stores page opens the list even if it was closed by hand before. Any other
      // page puts it back to opening by itself.
      storesOpen = page === 'stores' ? true : undefined
      renderNavigation()
    },
    any: renderNavigation,
  }
}

function drawStores(entries: readonly StoreNavEntry[], go: Home['go']) {
  const stores = element('div', undefined, 'nav-stores')
  stores.role = 'group'
  stores.ariaLabel = '스토어 목록'
  const add = button('+ 스토어 추가', () => go('stores', { add: true }))
  add.className = 'quiet add-store'
  stores.append(...entries.map((entry) => drawStore(entry, go)), tag(add, 'add-store'))
  return stores
}

function drawStore(store: StoreNavEntry, go: Home['go']) {
  const { storeId, label, distinctLabel, market, state, selected, missingInfo, setupIncomplete } = store
  // Missing information outranks the login state: a logged-out store that lacks one entry gets the
  // 'missing' dot and the note about required information, not the words for logging in.
  const lacking = missingInfo.length > 0 || setupIncomplete
  const dot: MarkState = lacking ? 'missing' : state
  const words = lacking ? LACKING : stateWords[state]
  const note = lacking ? LACKING : market
  const entry = button('', () => go('stores', { storeId }))
  entry.className = 'nav-store'
  entry.ariaPressed = String(selected)
  entry.title = `${label} · ${market} · ${words}`
  const names = element('span', undefined, 'names')
  // The note takes the place of the marketplace when something is lacking, so the longer label has
  // to tell stores of the same name apart.
  names.append(
    element('span', lacking ? distinctLabel : label, 'cut'),
    element('span', note, lacking ? 'error' : 'market'),
  )
  // The dot shows the state to the eye only, so the words are added for screen readers. They stay
  // empty when the visible note already says the same.
  entry.append(mark(dot), names, element('span', lacking ? '' : words, 'only-spoken'))
  return tag(entry, `store:${storeId}`)
}

const LACKING = '필수 정보 입력 필요'

/**
 * The Record type demands words for each state, so a new login state does not compile without
 * them.
 */
const stateWords: Record<StoreNavEntry['state'], string> = {
  'wrong-account': '다른 계정',
  'logged-out': '로그인 필요',
  'logged-in': '연결됨',
  error: '연결 오류',
  unknown: '연결 확인 중',
}
