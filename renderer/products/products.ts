/*
 * Builds the products page: numbers for all stores on top, then a row of store tabs, then the work
 * area of the selected store. A choice made in the overview, by tab or by arrow key goes through
 * the one `selection`, whose callback `showStore` redraws all three parts. The work area joins a
 * registration card, a deletion card and the settings, which report to each other through
 * callbacks set up here. What a visit knows lives in its closure, so the old visit, like the old
 * store's work, has to be ended before the next one is built.
 */
import { namesOf } from '../../shared/market/marketplace'
import type { StoreListRow } from '../../shared/stores/store-record'
import { distinctTitles } from '../../shared/stores/stores'
import { type Home, type HomePage, pagePanel, type Wanted } from '../frame/home-parts'
import { type StoreSelection, storeSelection, workStores } from '../stores/store-selection'
import { button, element } from '../ui/elements'
import { deletionCard } from './deletion-card'
import { productsOverview } from './overview'
import { type ProductSettings, productSettings } from './product-settings'
import { registrationCard } from './registration-card'

const LEAVE_EDITS = '저장하지 않은 상품 등록 설정 변경 사항을 버리고 다른 스토어로 바꾸시겠습니까?'

/** The products of all stores in numbers, and the work on those of one. Every visit starts anew. */
export function productsPage(home: Home): HomePage {
  const panel = pagePanel('products')
  let visit: ReturnType<typeof openProducts> | undefined
  return {
    id: 'products',
    panel,
    open(wanted, isShown) {
      // The old visit still has cards that listen for records, and `openProducts` takes their
      // elements off the panel, so they are ended first.
      visit?.end()
      visit = openProducts(home, panel, wanted, isShown)
    },
    leave() {
      visit?.end()
      visit = undefined
    },
    hasEdits: () => visit?.hasEdits() === true,
    orders: () => visit?.drawOverview(),
    stores: () => visit?.drawOverview(),
  }
}

function openProducts(
  { data, collect, go }: Home,
  panel: HTMLElement,
  wanted: Wanted,
  isShown: () => boolean,
) {
  let settings: ProductSettings | undefined
  // Does nothing until a store is drawn, so `drawWork` and `end` can call it without a check.
  let endWork = () => {}
  /** Its first empty setting gets the focus, once. */
  let wantedSetup = wanted.settings || wanted.step ? wanted.storeId : undefined

  const page = element('div', undefined, 'products-page')
  // These callbacks read `selection`, which is declared further down. They may run only after it
  // exists, not while the overview is being built.
  const overview = productsOverview({
    collect,
    selected: () => selection.selected(),
    select: (storeId) => selection.select(storeId),
  })
  const message = element('div')
  const add = button('+ 스토어 추가', () => go('stores', { add: true }))
  const tabs = element('div', undefined, 'text-tabs store-tabs scroll')
  tabs.role = 'tablist'
  tabs.hidden = true
  tabs.ariaLabel = '작업할 스토어'
  const area = element('div', undefined, 'store-work')
  area.role = 'tabpanel'
  page.append(overview.section, message, add, tabs, area)
  panel.replaceChildren(page)

  // Before the first store is drawn `settings` is undefined, so the question about unsaved edits
  // is skipped and the switch goes ahead.
  const selection: StoreSelection = storeSelection(
    message,
    isShown,
    showStore,
    () => !settings?.unsaved() || confirm(LEAVE_EDITS),
    wanted.storeId,
  )

  function drawOverview() {
    if (!isShown()) return
    const stores = workStores(data.stores)
    overview.show(stores, data.orders)
    // An empty list counts as "no stores" only once `data.isListed` is true. Until then the button
    // stays hidden.
    add.hidden = !data.isListed || stores.length > 0
  }

  function showStore(store: StoreListRow) {
    drawOverview()
    drawTabs()
    drawWork(store)
  }

  function drawTabs() {
    const stores = selection.stores()
    tabs.hidden = stores.length === 0
    tabs.replaceChildren(
      ...stores.map(({ storeId, title, marketplaceType }) => {
        const tab = button(title, () => {
          selection.select(storeId)
          // A switch redraws the tabs and removes the very button that was pressed, so the focus
          // is set again.
          focusSelected()
        })
        const isSelected = storeId === selection.selected()
        tab.role = 'tab'
        tab.ariaSelected = String(isSelected)
        // Only the selected tab is reached with the Tab key. The arrow keys go on from there.
        tab.tabIndex = isSelected ? 0 : -1
        if (marketplaceType !== 'naver') tab.append(element('span', namesOf(marketplaceType).name, 'muted'))
        return tab
      }),
    )
    selectedTab()?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }
  const selectedTab = () => tabs.querySelector<HTMLElement>('[aria-selected="true"]')
  /** That is the old one when the seller chose to stay. */
  const focusSelected = () => selectedTab()?.focus()
  tabs.addEventListener('keydown', ({ key }) => {
    const step = { ArrowRight: 1, ArrowLeft: -1 }[key]
    if (step === undefined) return
    const stores = selection.stores()
    const from = stores.findIndex(({ storeId }) => storeId === selection.selected())
    // Wraps at both ends. With three stores, right from index 2 gives 3 % 3 = 0, and left from 0
    // gives -1, which `at` reads as the last one. Without stores the result is undefined and
    // nothing is selected.
    const next = stores.at((from + step) % stores.length)
    if (next) selection.select(next.storeId)
    focusSelected()
  })

  function drawWork(row: StoreListRow) {
    endWork()
    const { storeId } = row
    // What is registered or deleted must not end up in the store of the same name next door.
    const store = { ...row, title: distinctTitles(selection.stores())(row) }
    // Answers and records can arrive after the seller has moved on. The cards and settings ask
    // this before they draw.
    const isCurrent = () => isShown() && selection.selected() === storeId
    area.ariaLabel = store.title

    const missing = element('div', undefined, 'alert')
    missing.hidden = true
    // The two cards lock each other. `deletion` does not exist yet at this point, so
    // `registrationCard` must not call `onBusy` while it is being built.
    const registration = registrationCard(store, {
      isShown: isCurrent,
      onBusy: (isRunning) => deletion.cover(isRunning),
    })
    const deletion = deletionCard(store, {
      isShown: isCurrent,
      onBusy: (isRunning) => registration.block(isRunning),
    })
    const cards = element('div', undefined, 'work-cards')
    cards.append(registration.card, deletion.card)

    const own = productSettings(store, isCurrent, (labels) => {
      if (!isCurrent()) return
      const enter = button('지금 입력', () => own.focusMissing())
      enter.className = 'in-row'
      const text = element(
        'p',
        `상품 등록에 필요한 설정이 비어 있습니다: ${labels.join(', ')}. 아래 ‘상품 등록 설정’에서 입력하고 저장하세요. `,
      )
      text.append(enter)
      missing.hidden = labels.length === 0
      missing.replaceChildren(text)
      // Only this store's row gets the labels. The empty object leaves the other rows as they are.
      data.changeStores((row) => (row.storeId === storeId ? { registerSetupMissing: labels } : {}))
      if (wantedSetup !== storeId) return
      // Cleared first, so that later calls with new labels do not pull the focus away from where
      // the seller is typing.
      wantedSetup = undefined
      own.focusMissing()
    })
    settings = own
    area.replaceChildren(missing, cards, own.section)
    endWork = () => {
      registration.end()
      deletion.end()
      own.end()
    }
  }

  drawOverview()
  return {
    drawOverview,
    hasEdits: () => settings?.unsaved() === true,
    end() {
      // Has to read `endWork` at the time of the call, since each drawn store replaces it.
      endWork()
    },
  }
}
