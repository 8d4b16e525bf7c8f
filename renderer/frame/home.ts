import type { AppSettings } from '../../shared/account/settings-record'
import type { StoreSetupView } from '../../shared/stores/store-setup-record'
import { isAppManaged } from '../../shared/stores/stores'
import type { KovelaUser } from '../../shared/account/user'
import type { InquiriesSnapshot } from '../../shared/inquiries/inquiry-record'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import { ask } from '../ui/bridge'
import { element } from '../ui/elements'
import { follow } from '../ui/follow'
import { notifySetupChanged, STORE_AUTOMATION_EVENT, type StoreAutomation } from '../ui/hooks'
import { applyTheme } from '../ui/theme'
import { toast } from '../ui/dialogs/toast'
import { renderAccount } from './account'
import { automationChip } from './automation-chip'
import { askLaunchAtLogin, showFirstStoreGuide } from './first-run'
import { HomeData } from './home-data'
import { pageTitles } from './nav-config'
import { Pages } from './pages'
import { emptyPage, screens, type SetupStepId, type StoresHandle } from './screens'
import { listenForShortcuts } from './shortcuts'
import { sideMenu } from './side-menu'
import { statusBar } from './status-bar'
import { inquiryChip, topBar } from './top-bar'
import { versionCard } from './version-card'

/** The first picture waits this long for the first answers: filled at once, nothing in it moves afterwards. */
const FILLING_MS = 100

/** Builds all that a signed-in seller works in. Answers the function that ends it. */
export function renderHome(
  root: HTMLElement,
  user: KovelaUser,
  settings: AppSettings,
  isCurrent: () => boolean,
  signOut: () => void,
  warning = '',
): () => void {
  const data = new HomeData()
  let storesPage: StoresHandle | undefined
  let updateProducts: ((snapshot: OrdersSnapshot) => void) | undefined

  const pages = new Pages({
    isCurrent,
    pageRenderers: {
      orders: () => workboard?.setActive(true),
      inquiries: () => inquiriesPage?.setActive(true),
      products: openProducts,
      stores: openStores,
      'app-settings': openAppSettings,
      account: () => renderAccount(panels.account, user, isCurrent, takeProfile),
      diagnostics: () => diagnostics?.render(),
      reports: () => reports?.setActive(true),
    },
    onTurn(next) {
      menu.leavePage(next)
      if (next !== 'orders') workboard?.setActive(false)
      if (next !== 'inquiries') inquiriesPage?.setActive(false)
      if (next !== 'reports') reports?.setActive(false)
    },
    onShown: showPage,
  })
  const { panels, select } = pages
  const detail = element('section', undefined, 'detail-pane')
  detail.ariaLabel = '주문 상세'
  detail.hidden = true
  const banner = element('div', undefined, 'problem-banner')
  banner.hidden = true
  const notice = element('p', warning, 'notice-line alert')
  notice.role = 'alert'
  const say = (message: string) => (notice.textContent = message)

  const chip = automationChip()
  const menu = sideMenu({
    tab: () => pages.current,
    context: () => data.context(pages.current === 'stores'),
    selectTab: select,
    openStore,
    addStore() {
      if (pages.current === 'stores' || select('stores')) storesPage?.add()
    },
    onFolded: (folded) => root.classList.toggle('menu-folded', folded),
  })
  const bar = topBar({
    user,
    chip: chip.element,
    menuToggle: menu.toggle,
    openOrders: () => select('orders'),
    openInquiries: () => select('inquiries'),
    openAccount: () => select('account'),
    signOut,
    reportError: screens.openErrorReport,
  })
  const version = versionCard(isCurrent, (state) => status.updateVersion(state))
  const status = statusBar({
    orderSettings: () => openOrderSettings(),
    products: () => select('products'),
    appSettings: () => select('app-settings'),
    checkUpdate: version.check,
    restartUpdate: version.restart,
  })
  const alerts = screens.loginAlerts?.(isCurrent, (storeId) => revealStoreSetup(storeId, 'ownerclan'))

  const sheet = element('div', undefined, 'sheet')
  sheet.append(...(alerts ? [alerts.element] : []), menu.tabs, ...Object.values(panels))
  const desk = element('div', undefined, 'desk')
  desk.append(sheet, detail)
  const workspace = element('div', undefined, 'workspace')
  workspace.append(menu.element, desk)
  root.replaceChildren(bar.element, banner, workspace, status.element, notice)

  const diagnostics = screens.diagnosticsController?.(
    panels.diagnostics,
    banner,
    isCurrent,
    () => select('diagnostics'),
    openStore,
    () => select('app-settings'),
  )
  const stopNotifications = screens.renderNotifications?.(bar.element, workspace, isCurrent, {
    go: goSetup,
    onViews(views) {
      if (data.takeSetup(views)) menu.renderNavigation()
    },
  })
  const stopChat = screens.renderAiChat?.(bar.element, workspace, isCurrent)
  const reports = screens.errorReportsController?.(panels.reports, isCurrent, (count) => {
    data.newReports = count
    menu.renderNavigation()
  })
  screens.setErrorReportContext?.({
    page: () => ({ page: pages.current, market: pages.current === 'stores' ? selectedMarket() : undefined }),
    sent: () => reports?.refresh(),
    openReports: () => select('reports'),
  })
  const workboard = screens.renderWorkboard?.(panels.orders, detail, isCurrent, collect, () =>
    select('stores'),
  )
  const inquiriesPage = screens.renderInquiries?.(
    panels.inquiries,
    settings,
    isCurrent,
    (storeId, orderNo) => {
      if (select('orders')) workboard?.searchOrder(storeId, orderNo)
    },
  )
  const boardChip = inquiryChip(() => select('inquiries'))
  workboard?.heading.firstElementChild?.after(boardChip.element)
  const orderSettings = workboard && screens.mountOrderSettings?.(workboard.heading, settings, isCurrent)
  if (!workboard) emptyPage(panels.orders, pageTitles.orders)
  if (!inquiriesPage) emptyPage(panels.inquiries, pageTitles.inquiries)
  if (!reports) emptyPage(panels.reports, pageTitles.reports)

  function showPage() {
    bar.title.textContent = pageTitles[pages.current]
    menu.renderNavigation()
  }

  function openProducts() {
    const { registerFocus } = pages.takeWanted()
    const onRegisterSetup = (storeId: string, registerSetupMissing: string[]) => {
      data.changeStores((row) => (row.storeId === storeId ? { registerSetupMissing } : {}))
      menu.renderNavigation()
    }
    if (screens.renderProducts === undefined) emptyPage(panels.products, pageTitles.products)
    else {
      updateProducts = screens.renderProducts(
        panels.products,
        pages.ofThisVisit(),
        data.orders,
        collect,
        onRegisterSetup,
        registerFocus,
      )
    }
  }

  function openStores() {
    const { storeId, step } = pages.takeWanted()
    const list = firstList
    firstList = undefined
    if (screens.storeManagement === undefined) emptyPage(panels.stores, pageTitles.stores)
    else {
      storesPage = screens.storeManagement(
        panels.stores,
        pages.ofThisVisit(),
        (store, connection) => {
          if (store.storeId) data.connections.set(store.storeId, connection)
          menu.renderNavigation()
        },
        (count) => (pages.unsavedEdits = count),
        (state) => {
          data.takeStoresOfPage(state)
          menu.renderNavigation()
          tellStores()
        },
        list,
        storeId,
        step,
      )
    }
  }

  function openAppSettings() {
    const panel = panels['app-settings']
    if (screens.renderAppSettings === undefined) {
      emptyPage(panel, pageTitles['app-settings'])
      panel.firstElementChild?.append(version.element)
    } else {
      screens.renderAppSettings(panel, {
        settings,
        saveSettings,
        versionCard: version.element,
        openOrderSettings: () => openOrderSettings(),
        openDiagnostics: () => select('diagnostics'),
      })
    }
  }

  function openOrderSettings(storeId?: string) {
    if (select('orders')) orderSettings?.open(storeId)
  }

  function openStore(storeId: string) {
    if (pages.current === 'stores' && storesPage) storesPage.choose(storeId)
    else select('stores', { storeId })
  }

  function revealStoreSetup(storeId: string, step: SetupStepId) {
    if (pages.current === 'stores' && storesPage) storesPage.revealSetup(storeId, step)
    else select('stores', { storeId, step })
  }

  function goSetup({ storeId, title }: StoreSetupView, step: SetupStepId) {
    if (step === 'login') void logIn(storeId, title)
    else if (step === 'orders') openOrderSettings(storeId)
    else if (step === 'register') select('products', { registerFocus: storeId })
    else revealStoreSetup(storeId, step)
  }

  async function logIn(storeId: string, title: string) {
    const answer = await ask(kovela.smartstore.login(storeId, title))
    if (!isCurrent()) return
    if (!answer.ok) toast(answer)
    notifySetupChanged()
    if (pages.current === 'stores') storesPage?.refreshStatuses()
  }

  function selectedMarket() {
    return data.stores.find(({ storeId }) => storeId === data.selectedStore)?.marketplaceType
  }

  function takeProfile(profile: KovelaUser) {
    Object.assign(user, profile)
    bar.showUser()
  }

  function tellStores() {
    status.update(settings, data.stores)
    tellDiagnostics()
  }

  function tellDiagnostics() {
    diagnostics?.updateStores(data.stores, data.orders, data.inquiries)
  }

  function takeOrders(next: OrdersSnapshot, initial: boolean) {
    const changed = data.takeOrders(next)
    if (changed && !initial && pages.current === 'stores') storesPage?.refreshStatuses()
    redraw(initial)
  }

  function redraw(initial: boolean) {
    workboard?.update(data.orders, initial, data.stores)
    menu.renderNavigation()
    if (pages.current === 'products' && data.orders) updateProducts?.(data.orders)
    inquiriesPage?.update(data.inquiries, data.orders)
    tellDiagnostics()
  }

  function takeInquiries(next: InquiriesSnapshot) {
    data.inquiries = next
    for (const one of [bar.inquiries, boardChip]) one.show(next.inquiries.length)
    inquiriesPage?.update(next, data.orders)
    menu.renderNavigation()
    tellDiagnostics()
  }

  async function collect() {
    if (data.orders?.running) return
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
    if (pages.current === 'app-settings') openAppSettings()
  }

  function followStoreAutomation({ detail: { page, storeId } }: CustomEvent<StoreAutomation>) {
    if (!storeId) return
    if (page === 'orders') openOrderSettings(storeId)
    else select('products', { registerFocus: storeId })
  }
  addEventListener(STORE_AUTOMATION_EVENT, followStoreAutomation)

  showPage()
  redraw(false)
  status.update(settings, data.stores)
  const question = settings.launchAtLoginAsked
    ? undefined
    : askLaunchAtLogin(settings, isCurrent, (patch) => void saveSettings(patch))
  let firstList: ReturnType<typeof kovela.stores.list> | undefined = kovela.stores.list()
  const firstOrders = kovela.orders.get()
  void takeFirstList(firstList)
  void showWhenFilled(root, [firstList, firstOrders])

  const ends = [
    () => root.classList.remove('filling'),
    () => removeEventListener(STORE_AUTOMATION_EVENT, followStoreAutomation),
    listenForShortcuts({
      selectTab: select,
      toggleNavigation: menu.toggleNavigation,
      forward(event) {
        if (pages.current === 'inquiries') inquiriesPage?.keydown(event)
        else if (pages.current === 'orders' && !pressesButton(event)) workboard?.keydown(event)
      },
    }),
    kovela.app.onNavigate((place) => {
      if (place === 'inquiries') select(place)
      else if (select('orders')) workboard?.navigate(place)
    }),
    kovela.app.onSettingsUpdated((next) => {
      Object.assign(settings, next)
      status.update(settings, data.stores)
    }),
    follow({ listen: kovela.inquiries.onUpdated, read: kovela.inquiries.get, take: takeInquiries }),
    follow({ listen: kovela.orders.onUpdated, read: () => firstOrders, take: takeOrders, failed: say }),
    chip.stop,
    version.stop,
    () => alerts?.stop(),
    () => diagnostics?.stop(),
    () => reports?.stop(),
    () => screens.setErrorReportContext?.(),
    () => stopNotifications?.(),
    () => stopChat?.(),
    () => orderSettings?.destroy(),
    () => inquiriesPage?.destroy(),
  ]

  async function takeFirstList(list: ReturnType<typeof kovela.stores.list>) {
    const answer = await ask(list)
    if (!isCurrent() || !answer.ok || data.hasStoresOfPage) return
    data.takeList(answer.data)
    workboard?.updateStores(data.stores)
    menu.renderNavigation()
    tellStores()
    if (!data.stores.some(isAppManaged)) welcome()
  }

  /** A seller without a store is led to adding the first one. */
  function welcome() {
    if (!select('stores') || storesPage === undefined) return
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

async function showWhenFilled(root: HTMLElement, answers: Promise<unknown>[]) {
  root.classList.add('filling')
  const tooLong = new Promise((resolve) => setTimeout(resolve, FILLING_MS))
  await Promise.race([Promise.allSettled(answers), tooLong])
  root.classList.remove('filling')
}

/** Enter on a focused button means that button. */
const pressesButton = ({ key, target }: KeyboardEvent) =>
  key === 'Enter' && target instanceof Element && target.closest('button, summary') !== null
