import type { AppSettings } from '../../shared/account/settings-record'
import type { StoreListRow } from '../../shared/account/store-record'
import type { StoreSetupView } from '../../shared/account/store-setup-record'
import { isAppManaged } from '../../shared/account/stores'
import type { KovelaUser } from '../../shared/account/user'
import type { InquiriesSnapshot } from '../../shared/inquiries/inquiry-record'
import type { LoginStatus } from '../../shared/market/login'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import { ask } from '../ui/bridge'
import { element } from '../ui/elements'
import { follow } from '../ui/follow'
import { notifySetupChanged, STORE_AUTOMATION_EVENT, type StoreAutomation } from '../ui/hooks'
import { applyTheme } from '../ui/theme'
import { toast } from '../ui/toast'
import { renderAccount } from './account'
import { automationChip } from './automation-chip'
import { askLaunchAtLogin, showFirstStoreGuide } from './first-run'
import { type PageId, pageTitles } from './nav-config'
import { emptyPage, screens, type SetupStepId, type StoreMenuState, type StoresHandle } from './screens'
import { listenForShortcuts } from './shortcuts'
import { sideMenu } from './side-menu'
import { statusBar } from './status-bar'
import { inquiryChip, showInquiryCount, topBar } from './top-bar'
import { versionCard } from './version-card'

const LEAVE_EDITS = '저장하지 않은 변경 사항이 있습니다. 이동하면 변경 사항을 버립니다.'

/** Builds all that a signed-in seller works in. Answers the function that ends it. */
export function renderHome(
  root: HTMLElement,
  user: KovelaUser,
  settings: AppSettings,
  isCurrent: () => boolean,
  signOut: () => void,
  warning = '',
): () => void {
  let tab: PageId = 'orders'
  /** Raised with every change of the page: the products and stores pages drop what arrives later. */
  let pageVersion = 0
  let unsavedEdits = 0
  let newReports = 0
  let snapshot: OrdersSnapshot | undefined
  let inquiries: InquiriesSnapshot | undefined
  let storeMenu: StoreMenuState = { stores: [], selectedId: '' }
  let menuPublished = false
  const statuses = new Map<string, LoginStatus>()
  let storesPage: StoresHandle | undefined
  let updateProducts: ((snapshot: OrdersSnapshot) => void) | undefined
  /** What the next page is to open; taken by it, or dropped when the page is not left. */
  let wanted: { storeId?: string; step?: SetupStepId; registerFocus?: string } = {}
  const ends: (() => void)[] = []

  const panel = (page: PageId) => {
    const made = element('section', undefined, 'page-panel scroll')
    made.ariaLabel = pageTitles[page]
    made.hidden = page !== tab
    return made
  }
  const panels: Record<PageId, HTMLElement> = {
    orders: panel('orders'),
    inquiries: panel('inquiries'),
    products: panel('products'),
    stores: panel('stores'),
    'app-settings': panel('app-settings'),
    account: panel('account'),
    diagnostics: panel('diagnostics'),
    reports: panel('reports'),
  }
  const detail = element('section', undefined, 'detail-pane')
  detail.ariaLabel = '주문 상세'
  detail.hidden = true
  const banner = element('div', undefined, 'problem-banner')
  banner.hidden = true
  const notice = element('p', warning, 'notice-line alert')
  notice.role = 'alert'
  const say = (message: string) => (notice.textContent = message)

  const chip = automationChip()
  ends.push(chip.stop)
  const menu = sideMenu({
    tab: () => tab,
    context: () => ({
      snapshot,
      inquiries,
      connections: statuses,
      stores: storeMenu.stores,
      selectedStore: tab === 'stores' ? storeMenu.selectedId : undefined,
      newReports,
    }),
    selectTab,
    openStore,
    addStore() {
      if (tab === 'stores' || selectTab('stores')) storesPage?.add()
    },
    onFolded: (folded) => root.classList.toggle('menu-folded', folded),
  })
  const bar = topBar({
    user,
    chip: chip.element,
    menuToggle: menu.toggle,
    openOrders: () => selectTab('orders'),
    openInquiries: () => selectTab('inquiries'),
    openAccount: () => selectTab('account'),
    signOut,
    reportError: screens.openErrorReport,
  })
  const version = versionCard(isCurrent, (state) => status.updateVersion(state))
  ends.push(version.stop)
  const status = statusBar({
    orderSettings: () => openOrderSettings(),
    products: () => selectTab('products'),
    appSettings: () => selectTab('app-settings'),
    checkUpdate: version.check,
    restartUpdate: version.restart,
  })
  const refreshStatus = () => status.update(settings, storeMenu.stores)

  const workspace = element('div', undefined, 'workspace')
  const sheet = element('div', undefined, 'sheet')
  const alerts = screens.loginAlerts?.(isCurrent, (storeId) => revealStoreSetup(storeId, 'ownerclan'))
  if (alerts) ends.push(alerts.stop)
  sheet.append(...(alerts ? [alerts.element] : []), menu.tabs, ...Object.values(panels))
  workspace.append(menu.element, sheet, detail)
  root.replaceChildren(bar.element, banner, workspace, status.element, notice)

  const diagnostics = screens.diagnosticsController?.(
    panels.diagnostics,
    banner,
    isCurrent,
    () => selectTab('diagnostics'),
    openStore,
    () => selectTab('app-settings'),
  )
  const stopNotifications = screens.renderNotifications?.(bar.element, workspace, isCurrent, {
    go: goSetup,
    onViews: takeSetupViews,
  })
  const stopChat = screens.renderAiChat?.(bar.element, workspace, isCurrent)
  const reports = screens.errorReportsController?.(panels.reports, isCurrent, (count) => {
    newReports = count
    menu.render()
  })
  screens.setErrorReportContext?.({
    page: () => ({
      page: tab,
      market:
        tab === 'stores'
          ? storeMenu.stores.find(({ storeId }) => storeId === storeMenu.selectedId)?.marketplaceType
          : undefined,
    }),
    sent: () => reports?.refresh(),
    openReports: () => selectTab('reports'),
  })
  const workboard = screens.renderWorkboard?.(panels.orders, detail, isCurrent, collect, () =>
    selectTab('stores'),
  )
  const inquiriesPage = screens.renderInquiries?.(
    panels.inquiries,
    settings,
    isCurrent,
    (storeId, orderNo) => {
      if (selectTab('orders')) workboard?.searchOrder(storeId, orderNo)
    },
  )
  const boardChip = inquiryChip(() => selectTab('inquiries'))
  workboard?.heading.append(boardChip)
  const orderSettings = workboard && screens.mountOrderSettings?.(workboard.heading, settings, isCurrent)
  ends.push(
    () => diagnostics?.stop(),
    () => reports?.stop(),
    () => screens.setErrorReportContext?.(),
    () => stopNotifications?.(),
    () => stopChat?.(),
    () => orderSettings?.destroy(),
    () => inquiriesPage?.destroy(),
  )
  if (workboard === undefined) emptyPage(panels.orders, pageTitles.orders)

  /** What selecting a page runs; selecting it again runs it again. */
  const openers: Record<PageId, () => void> = {
    orders: () => workboard?.setActive(true),
    inquiries: () => inquiriesPage || emptyPage(panels.inquiries, pageTitles.inquiries),
    products: openProducts,
    stores: openStores,
    'app-settings': openAppSettings,
    account: () => renderAccount(panels.account, user, isCurrent, takeProfile),
    diagnostics: () => diagnostics?.render(),
    reports: () => (reports ? reports.setActive(true) : emptyPage(panels.reports, pageTitles.reports)),
  }

  /** False when the seller stays with unsaved edits. */
  function selectTab(next: PageId): boolean {
    if (tab === 'stores' && unsavedEdits > 0 && (next === tab || !confirm(LEAVE_EDITS))) return false
    tab = next
    pageVersion++
    unsavedEdits = 0
    menu.leavePage(next)
    for (const [id, panel] of Object.entries(panels)) panel.hidden = id !== next
    if (next !== 'orders') workboard?.setActive(false)
    inquiriesPage?.setActive(next === 'inquiries')
    if (next !== 'reports') reports?.setActive(false)
    openers[next]()
    showPage()
    return true
  }

  function showPage() {
    bar.title.textContent = pageTitles[tab]
    menu.render()
  }

  /** Opens a page for a certain thing; when the seller stays, the thing is forgotten. */
  function selectFor(next: PageId, thing: typeof wanted) {
    wanted = thing
    if (!selectTab(next)) wanted = {}
  }

  function ofThisPage() {
    const version = pageVersion
    return () => isCurrent() && version === pageVersion
  }

  function openProducts() {
    const { registerFocus } = wanted
    wanted = {}
    if (screens.renderProducts === undefined) {
      emptyPage(panels.products, pageTitles.products)
      return
    }
    const onRegisterSetup = (storeId: string, registerSetupMissing: string[]) =>
      changeRows((row) => (row.storeId === storeId ? { registerSetupMissing } : {}))
    updateProducts = screens.renderProducts(
      panels.products,
      ofThisPage(),
      snapshot,
      collect,
      onRegisterSetup,
      registerFocus,
    )
  }

  function openStores() {
    const { storeId, step } = wanted
    wanted = {}
    const list = storeList
    storeList = undefined
    if (screens.storeManagement === undefined) {
      emptyPage(panels.stores, pageTitles.stores)
      return
    }
    storesPage = screens.storeManagement(
      panels.stores,
      ofThisPage(),
      (store, loginStatus) => {
        if (store.storeId) statuses.set(store.storeId, loginStatus)
        menu.render()
      },
      (count) => (unsavedEdits = count),
      takeStoreMenu,
      list,
      storeId,
      step,
    )
  }

  function openAppSettings() {
    const panel = panels['app-settings']
    if (screens.renderAppSettings === undefined) {
      emptyPage(panel, pageTitles['app-settings'])
      panel.firstElementChild?.append(version.element)
      return
    }
    screens.renderAppSettings(panel, {
      settings,
      saveSettings,
      versionCard: version.element,
      openOrderSettings: () => openOrderSettings(),
      openDiagnostics: () => selectTab('diagnostics'),
    })
  }

  function openOrderSettings(storeId?: string) {
    if (selectTab('orders')) orderSettings?.open(storeId)
  }

  function openStore(storeId: string) {
    if (tab === 'stores' && storesPage) storesPage.choose(storeId)
    else selectFor('stores', { storeId })
  }

  function revealStoreSetup(storeId: string, step: SetupStepId) {
    if (tab === 'stores' && storesPage) storesPage.revealSetup(storeId, step)
    else selectFor('stores', { storeId, step })
  }

  function goSetup({ storeId, title }: StoreSetupView, step: SetupStepId) {
    switch (step) {
      case 'login':
        void logIn(storeId, title)
        return
      case 'orders':
        openOrderSettings(storeId)
        return
      case 'register':
        selectFor('products', { registerFocus: storeId })
        return
      case 'ownerclan':
      case 'center':
        revealStoreSetup(storeId, step)
    }
  }

  async function logIn(storeId: string, title: string) {
    const answer = await ask(kovela.smartstore.login(storeId, title))
    if (!isCurrent()) return
    if (!answer.ok) toast(answer)
    notifySetupChanged()
    if (tab === 'stores') storesPage?.refreshStatuses()
  }

  function takeProfile(profile: KovelaUser) {
    Object.assign(user, profile)
    bar.showUser()
  }

  function tellStores() {
    diagnostics?.updateStores(storeMenu.stores, snapshot, inquiries)
  }

  function takeStoreMenu(state: StoreMenuState) {
    menuPublished = true
    storeMenu = { ...state, stores: state.stores.filter(({ storeId }) => storeId) }
    const known = new Set(storeMenu.stores.map(({ storeId }) => storeId))
    for (const storeId of statuses.keys()) if (!known.has(storeId)) statuses.delete(storeId)
    menu.render()
    refreshStatus()
    tellStores()
  }

  function changeRows(change: (row: StoreListRow) => Partial<StoreListRow>) {
    storeMenu = { ...storeMenu, stores: storeMenu.stores.map((row) => ({ ...row, ...change(row) })) }
    menu.render()
  }

  function takeSetupViews(views: readonly StoreSetupView[]) {
    const incomplete = new Map(
      views.map(({ storeId, steps }) => [
        storeId,
        steps.some(({ id, state }) => id !== 'login' && state !== 'done'),
      ]),
    )
    const changed = storeMenu.stores.some(
      ({ storeId, setupIncomplete }) => (incomplete.get(storeId) ?? setupIncomplete) !== setupIncomplete,
    )
    if (changed) {
      changeRows(({ storeId, setupIncomplete }) => ({
        setupIncomplete: incomplete.get(storeId) ?? setupIncomplete,
      }))
    }
  }

  const collectionStates = (orders?: OrdersSnapshot) =>
    JSON.stringify(orders?.stores.map(({ storeId, state }) => [storeId, state]))

  function takeOrders(next: OrdersSnapshot, initial: boolean) {
    const changed = collectionStates(snapshot) !== collectionStates(next)
    snapshot = next
    if (changed && !initial && tab === 'stores') storesPage?.refreshStatuses()
    redraw(initial)
  }

  function redraw(initial: boolean) {
    workboard?.update(snapshot, initial, storeMenu.stores)
    menu.render()
    if (tab === 'products' && snapshot) updateProducts?.(snapshot)
    inquiriesPage?.update(inquiries, snapshot)
    tellStores()
  }

  function takeInquiries(next: InquiriesSnapshot) {
    inquiries = next
    showInquiryCount([bar.inquiries, boardChip], next.inquiries.length)
    inquiriesPage?.update(next, snapshot)
    menu.render()
    tellStores()
  }

  async function collect() {
    if (snapshot?.running) return
    const answer = await ask(kovela.orders.refresh())
    if (!answer.ok && isCurrent()) say(answer.error.message)
  }

  async function saveSettings(patch: Partial<AppSettings>, onFailure?: () => void) {
    const answer = await ask(kovela.app.setSettings(patch))
    if (!isCurrent()) return
    if (!answer.ok) {
      say(answer.error.message)
      onFailure?.()
      return
    }
    Object.assign(settings, answer.data)
    applyTheme(settings.theme)
    const saved = new Map<string, unknown>(Object.entries(settings))
    for (const box of root.querySelectorAll<HTMLInputElement>('input[data-setting]')) {
      box.checked = saved.get(box.dataset.setting ?? '') !== false
    }
    if (tab === 'app-settings') openAppSettings()
  }

  function followStoreAutomation({ detail: { page, storeId } }: CustomEvent<StoreAutomation>) {
    if (!storeId) return
    if (page === 'orders') openOrderSettings(storeId)
    else selectFor('products', { registerFocus: storeId })
  }
  addEventListener(STORE_AUTOMATION_EVENT, followStoreAutomation)

  ends.push(
    () => removeEventListener(STORE_AUTOMATION_EVENT, followStoreAutomation),
    listenForShortcuts({
      selectTab,
      toggleMenu: menu.flipFolded,
      forward(event) {
        if (tab === 'inquiries') inquiriesPage?.keydown(event)
        else if (tab === 'orders' && !pressesButton(event)) workboard?.keydown(event)
      },
    }),
    kovela.app.onNavigate((place) => {
      if (place === 'inquiries') selectTab(place)
      else if (selectTab('orders')) workboard?.navigate(place)
    }),
    kovela.app.onSettingsUpdated((next) => {
      Object.assign(settings, next)
      refreshStatus()
    }),
    follow({ listen: kovela.inquiries.onUpdated, read: kovela.inquiries.get, take: takeInquiries }),
  )

  showPage()
  redraw(false)
  refreshStatus()
  const question = settings.launchAtLoginAsked
    ? undefined
    : askLaunchAtLogin(settings, isCurrent, (patch) => void saveSettings(patch))

  let storeList: ReturnType<typeof kovela.stores.list> | undefined = kovela.stores.list()
  void takeFirstList(storeList)
  ends.push(
    follow({ listen: kovela.orders.onUpdated, read: kovela.orders.get, take: takeOrders, failed: say }),
  )

  async function takeFirstList(list: ReturnType<typeof kovela.stores.list>) {
    const answer = await ask(list)
    if (!isCurrent() || !answer.ok || menuPublished) return
    storeMenu = { ...storeMenu, stores: answer.data.filter(({ storeId }) => storeId) }
    workboard?.updateStores(storeMenu.stores)
    menu.render()
    refreshStatus()
    tellStores()
    if (!storeMenu.stores.some(isAppManaged)) welcome()
  }

  /** A seller without a store is led to adding the first one. */
  function welcome() {
    if (!selectTab('stores') || storesPage === undefined) return
    storesPage.add()
    const guide = () => {
      if (isCurrent()) showFirstStoreGuide()
    }
    if (question?.open) question.addEventListener('close', guide, { once: true })
    else guide()
  }

  return () => {
    for (const end of ends) end()
  }
}

/** Enter on a focused button means that button. */
const pressesButton = ({ key, target }: KeyboardEvent) =>
  key === 'Enter' && target instanceof Element && target.closest('button, summary') !== null
