import type { StoreListRow } from '../../shared/stores/store-record'
import { isAppManaged, missingOperatingInfo } from '../../shared/stores/stores'
import type { StoreSettings } from '../../shared/bridge-contract/stores'
import type { LoginStatus } from '../../shared/market/login'
import type { MarketplaceType } from '../../shared/market/marketplace'
import { ST11_STORE_CREATE_PAUSED, ST11_STORE_CREATE_PAUSED_MESSAGE } from '../../shared/st11/store-create'
import { localAutoOrder } from '../../shared/stores/store-switches'
import { type Home, type HomePage, pagePanel, type SetupStepId, type Wanted } from '../frame/home-parts'
import { defaultStoreId } from '../frame/nav-config'
import { halfFilledForm } from '../store-settings/half-filled'
import type { PagePlace } from '../store-settings/jump-tabs'
import { renderStoreSettings } from '../store-settings/store-settings'
import { ask } from '../ui/bridge'
import { button, element } from '../ui/elements'
import { notifySetupChanged } from '../ui/hooks'
import { repaint } from '../ui/repaint'
import { addFlow } from './add-flow'
import { addMarkets } from './add-markets'
import { askDelete } from './delete-store'
import { marketCards } from './market-cards'
import { SELECTED_STORE, workStores } from './store-selection'

const LEAVE_STORE = '저장하지 않은 변경 사항을 버리고 이동하시겠습니까?'
const LEAVE_ADDING = '작성 중인 내용을 버리고 나갈까요?'

/** The page where stores are connected, set up and deleted. Every visit starts anew. */
export function storesPage(home: Home): HomePage {
  const panel = pagePanel('stores')
  let visit: ReturnType<typeof openStores> | undefined
  let collected = ''
  return {
    id: 'stores',
    panel,
    // Its set-up steps are done here, and the button that adds a store stands where the notifications would open.
    staysClear: true,
    open(wanted, isShown) {
      visit = openStores(home, panel, wanted, isShown)
    },
    show: (wanted) => visit?.show(wanted),
    hasEdits: () => visit?.hasEdits() === true,
    orders(initial) {
      const states = JSON.stringify(home.data.orders?.stores.map(({ storeId, state }) => [storeId, state]))
      if (states !== collected && !initial) visit?.refreshStatuses()
      collected = states
    },
    stores: () => visit?.takeNewList(),
    logins: () => visit?.refreshStatuses(),
  }
}

function openStores(
  { data, go, settings }: Home,
  panel: HTMLElement,
  wanted: Wanted,
  isCurrent: () => boolean,
) {
  let stores: readonly StoreListRow[] = []
  let isListed = false
  /** The store whose settings are shown; empty for none. */
  let chosen = ''
  let adding = false
  /** The store to go back to from adding one. */
  let previous = ''
  /** While a login window is open or stores are being created, the seller can't choose another store. */
  let busy = false
  let unsaved = 0
  /** Raised whenever the pane or the list starts to load something new: older answers are dropped. */
  let paneTurn = 0
  let listTurn = 0
  /** The store to begin with. */
  let entry = wanted.storeId
  let wantedStep = wanted
  let reveal: ((step: SetupStepId) => void) | undefined
  let takeStatus: ((status: LoginStatus) => void) | undefined
  const logins = new Map<string, LoginStatus>()

  const page = element('div', undefined, 'settings-page stores-page')
  const heading = element('header', undefined, 'page-head')
  const addButton = button('+ 스토어 추가', () => add())
  addButton.className = 'tinted'
  heading.append(element('h2', '스토어관리'), addButton)
  const pane = element('div', undefined, 'store-pane')
  page.append(heading, pane)
  panel.replaceChildren(page)
  page.addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && !event.isComposing && adding) back()
  })

  const tellHome = () => data.takeStoresOfPage(chosen, isListed ? stores : undefined)
  const changeRow = (storeId: string, change: Partial<StoreListRow>) => {
    stores = stores.map((row) => (row.storeId === storeId ? { ...row, ...change } : row))
    tellHome()
  }

  const takeChanges = (count: number) => {
    unsaved = count
  }

  /** Shows something new in the pane. Returns a test that turns false when that is replaced. */
  function turnPane(...content: HTMLElement[]): () => boolean {
    const turn = ++paneTurn
    reveal = takeStatus = undefined
    takeChanges(0)
    pane.replaceChildren(...content)
    return () => isCurrent() && turn === paneTurn
  }

  function showAdding(next: boolean) {
    adding = next
    addButton.hidden = next
  }

  const hasEdits = () => unsaved > 0 || halfFilledForm(pane) !== undefined

  const showLoading = () => turnPane(element('p', '설정을 불러오는 중…', 'muted'))

  function reload() {
    showLoading()
    void loadList()
  }

  function showFailure(message: string, again: () => void) {
    turnPane(element('p', message, 'error'), button('다시 시도', again))
  }

  /** `added`: the store that was just added, and is shown next. */
  async function loadList(added?: string) {
    const turn = ++listTurn
    const answer = await ask(data.readStores())
    if (!isCurrent() || turn !== listTurn) return
    const isKept = busy || (added === undefined && (hasEdits() || adding))
    if (!answer.ok) {
      // A store chosen in the meantime is shown even without the list.
      if (isKept || chosen !== '') return
      showAdding(false)
      if (added === undefined) showFailure(answer.error.message, reload)
      else choose(added)
      return
    }
    stores = answer.data.filter(({ storeId }) => storeId)
    isListed = true
    tellHome()
    refreshStatuses()
    if (isKept) return
    const remembered = added ?? entry ?? (chosen || localStorage.getItem(SELECTED_STORE))
    entry = undefined
    const storeId = defaultStoreId(stores, remembered)
    if (storeId === undefined) showEmpty()
    else choose(storeId)
  }

  /** Another computer may have added or deleted one. What the seller is doing here goes on. */
  function takeNewList() {
    if (!isCurrent() || JSON.stringify(data.stores) === JSON.stringify(stores)) return
    const before = new Set(stores.map(({ storeId }) => storeId))
    stores = data.stores
    isListed = true
    if (stores.some(({ storeId }) => !before.has(storeId))) refreshStatuses()
    if (busy || adding || hasEdits() || stores.some(({ storeId }) => storeId === chosen)) return
    chosen = ''
    reload()
  }

  function showEmpty() {
    chosen = ''
    showAdding(false)
    tellHome()
    localStorage.removeItem(SELECTED_STORE)
    turnPane(
      element('h3', '스토어를 연결하세요'),
      element('p', '이 앱에서 운영할 마켓을 고르세요. 로그인한 뒤 상점을 선택하면 연결됩니다.', 'muted'),
      marketCards(add),
    )
  }

  function choose(storeId: string) {
    const row = stores.find((store) => store.storeId === storeId)
    // Stores that the web edition runs have no settings here.
    if (busy || (row && !isAppManaged(row)) || (chosen === storeId && !adding)) return
    if (hasEdits() && !confirm(LEAVE_STORE)) return
    chosen = storeId
    entry = undefined
    showAdding(false)
    localStorage.setItem(SELECTED_STORE, storeId)
    tellHome()
    void loadSettings(storeId)
  }

  async function loadSettings(storeId: string) {
    const isShown = showLoading()
    const answer = await ask(kovela.stores.getSettings(storeId))
    if (!isShown()) return
    if (answer.ok) showSettings(answer.data)
    else showFailure(`${answer.error.code}: ${answer.error.message}`, () => loadSettings(storeId))
  }

  function showSettings(saved: StoreSettings, place?: PagePlace) {
    const { storeId, title, marketplaceType } = saved
    const isShown = turnPane()
    const missingInfo = missingOperatingInfo(saved.ownerclanUserName, saved.hasOwnerclanPassword, {
      marketplaceType,
      saved: saved.centerSetupSaved,
    })
    changeRow(storeId, { title, missingInfo })
    const shown = renderStoreSettings(pane, saved, {
      isCurrent: isShown,
      isAutoOrdered: localAutoOrder(settings, { storeId, managedBy: 'app' }).enabled,
      status: logins.get(storeId),
      onChanges: takeChanges,
      place,
      // The seller goes on at the same place.
      onSaved: (next, here) => repaint(panel, () => isShown() && showSettings(next, here)),
      onStatus: (status) => reportStatus(storeId, status),
      onMissingInfo: (missing) => changeRow(storeId, { missingInfo: missing }),
      openAutomation: (page) => go(page, { storeId, settings: true }),
    })
    ;({ reveal, takeStatus } = shown)
    notifySetupChanged()
    if (wantedStep.storeId === storeId && wantedStep.step) {
      reveal(wantedStep.step)
      wantedStep = {}
    }
    const remove = button('스토어 삭제', () => askDelete({ storeId, title }, leaveDeleted))
    remove.className = 'quiet'
    shown.actions.append(remove)
  }

  function leaveDeleted() {
    chosen = ''
    showAdding(false)
    localStorage.removeItem(SELECTED_STORE)
    reload()
    addButton.focus()
  }

  function add(market?: MarketplaceType) {
    if (busy || (hasEdits() && !confirm(LEAVE_STORE))) return
    if (!adding) {
      previous = chosen
      chosen = ''
      showAdding(true)
      tellHome()
    }
    const head = element('header', undefined, 'add-head')
    const leave = button('← 스토어 목록으로', back)
    leave.className = 'quiet'
    head.append(leave, element('h3', '스토어 추가'))
    const isShown = turnPane(head)
    if (market === undefined)
      pane.append(element('p', '연결할 마켓을 선택하세요.', 'muted'), marketCards(add))
    else if (market === 'st11' && ST11_STORE_CREATE_PAUSED) {
      pane.append(element('p', ST11_STORE_CREATE_PAUSED_MESSAGE, 'alert'))
    } else {
      addFlow(pane, addMarkets[market], {
        isActive: isShown,
        setBusy(running) {
          busy = leave.disabled = running
        },
        onChanges: takeChanges,
        back,
        openAdded(storeId) {
          takeChanges(0)
          void loadList(storeId)
        },
      })
    }
    leave.focus()
  }

  function back() {
    if (!adding || busy || (hasEdits() && !confirm(LEAVE_ADDING))) return
    takeChanges(0)
    showAdding(false)
    const storeId = defaultStoreId(stores, previous)
    if (storeId === undefined) reload()
    else choose(storeId)
    addButton.focus()
  }

  function refreshStatuses() {
    if (!isCurrent()) return
    const turn = listTurn
    const check = async ({ storeId }: StoreListRow) => {
      const answer = await ask(kovela.smartstore.status(storeId))
      if (!isCurrent() || turn !== listTurn) return
      reportStatus(storeId, answer.ok ? answer.data : { state: 'error', message: answer.error.message })
    }
    for (const row of workStores(stores)) void check(row)
  }

  function reportStatus(storeId: string, status: LoginStatus) {
    const row = stores.find((store) => store.storeId === storeId)
    if (row) data.takeConnection(storeId, status)
    const before = logins.get(storeId)
    logins.set(storeId, status)
    if (storeId === chosen) takeStatus?.(status)
    // The first status since the page was opened is not a change.
    if (before !== undefined && before.state !== status.state) notifySetupChanged()
  }

  function revealSetup(storeId: string, step: SetupStepId) {
    if (chosen === storeId && reveal) reveal(step)
    else {
      wantedStep = { storeId, step }
      choose(storeId)
    }
  }

  function show({ storeId, step, add: isNew }: Wanted) {
    if (isNew) add()
    else if (storeId && step) revealSetup(storeId, step)
    else if (storeId) choose(storeId)
  }

  reload()
  if (wanted.add) add()
  return { show, refreshStatuses, takeNewList, hasEdits }
}
