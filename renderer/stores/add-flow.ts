import type { IpcResult } from '../../shared/bridge-contract'
import { ask } from '../ui/bridge'
import { button, element } from '../ui/elements'
import { holdFocus } from '../ui/dialogs/hold-focus'
import { convertErrorMessage } from './add-errors'
import type { AddMarket, ShopAccount } from './add-markets'
import { type ShopRow, ShopTable } from './shop-table'

/** The page that a flow runs in. */
interface AddPage {
  /** False once the seller has left the flow. */
  isActive: () => boolean
  /** While busy, the seller can't choose another store. */
  setBusy: (busy: boolean) => void
  onChanges: (count: number) => void
  back: () => void
  openAdded: (storeId: string) => void
}

/** A store of the web edition brings its supplier account along. */
const BEGINS_BUYING = '추가하면 새 주문부터 자동으로 발주합니다. 주문 설정에서 끌 수 있습니다.'

/** Connects shops of one marketplace: the seller logs in, ticks shops, and each becomes a store here. */
export function addFlow(place: HTMLElement, market: AddMarket, page: AddPage): void {
  const { center, shop, shopAsObject } = market
  let busy = false
  /** While accounts are loading some ticked shops are not visible, so none can be added. */
  let listing = false
  let listTurn = 0
  const notice = element('p', undefined, 'add-notice')
  notice.role = 'status'
  const accounts = element('div', undefined, 'shop-accounts')
  const logInNew = button('', () => logIn())
  const cancel = button('취소', page.back)
  const submit = button('', createSelected)
  submit.className = 'filled'
  const beginsBuying = element('p', BEGINS_BUYING, 'muted')
  beginsBuying.hidden = true
  const footer = element('footer', undefined, 'page-foot')
  footer.append(cancel, submit)
  const table = new ShopTable(market, update)
  place.append(
    element('p', `${center}에 로그인한 계정의 ${shopAsObject} 골라 추가합니다.`, 'muted'),
    notice,
    accounts,
    beginsBuying,
    footer,
  )

  const say = (text: string, failed = false) => {
    notice.textContent = text
    notice.classList.toggle('error', failed)
  }

  function update() {
    // After the seller has left the flow, the page may already count the edits of another screen.
    if (!page.isActive()) return
    const { selected } = table
    page.onChanges(selected.length > 0 || table.isEdited ? 1 : 0)
    beginsBuying.hidden = !selected.some((row) => row.shop.registeredStoreId)
    submit.textContent = `선택한 ${shop} 추가 (${selected.length})`
    submit.disabled =
      busy || listing || selected.length === 0 || selected.some(({ title }) => title.value.trim() === '')
  }

  function setBusy(running: boolean) {
    busy = running
    page.setBusy(running)
    cancel.disabled = running
    for (const control of [logInNew, ...accounts.querySelectorAll('button')]) control.disabled = running
    update()
  }

  /** Shown while there is no account yet. */
  function showLoginCard() {
    const card = element('section', undefined, 'login-card')
    logInNew.textContent = `${center} 로그인`
    logInNew.className = 'filled'
    card.append(element('h3', `${center}에 로그인하세요`), element('p', market.loginNote, 'muted'), logInNew)
    accounts.replaceChildren(card)
  }

  /** Returns what adds an account that is not shown yet, above the button for another login. */
  function beginAccounts(...waiting: HTMLElement[]) {
    const draw = table.start()
    const groups = new Map<string, HTMLElement>()
    logInNew.textContent = `다른 계정으로 ${center} 로그인`
    logInNew.className = ''
    accounts.replaceChildren(...waiting, logInNew)
    return (account: ShopAccount) => {
      const shown = groups.get(account.slotKey)
      if (shown) return shown
      const group = element('section', undefined, 'shop-account')
      group.append(element('h3', account.heading), ...drawAccount(account, draw))
      groups.set(account.slotKey, group)
      const next = waiting.find(({ isConnected }) => isConnected) ?? logInNew
      next.before(group)
      return group
    }
  }

  function showAccounts(listed: readonly ShopAccount[], newest?: string, show = beginAccounts()) {
    if (listed.length === 0) showLoginCard()
    for (const account of listed) {
      const group = show(account)
      if (account.slotKey !== newest) continue
      group.classList.add('newest')
      group.scrollIntoView({ block: 'nearest' })
    }
    update()
  }

  function drawAccount(account: ShopAccount, draw: (account: ShopAccount) => HTMLElement) {
    if (account.loggedOut !== undefined) {
      const line = element('div', undefined, 'button-row')
      const again = button('로그인', () => logIn(account.slotKey))
      again.ariaLabel = `${account.heading} 로그인`
      line.append(element('p', account.loggedOut, 'muted'), again)
      return [line]
    }
    return [account.shops.length > 0 ? draw(account) : element('p', market.nothing, 'muted')]
  }

  /** Returns whether the accounts could be read. */
  async function list(newest?: string): Promise<boolean> {
    const turn = ++listTurn
    const isShown = () => page.isActive() && turn === listTurn
    listing = true
    const waiting = element('p', `로그인한 ${center} 계정을 확인하는 중…`, 'muted')
    const show = beginAccounts(waiting)
    update()
    const answer = await market.listAccounts?.((ready) => {
      if (isShown()) for (const account of ready) show(account)
    })
    if (answer === undefined || !isShown()) return false
    if (answer.ok) {
      listing = false
      waiting.remove()
      showAccounts(answer.data, newest, show)
    } else {
      const again = button('다시 시도', () => list(newest))
      accounts.replaceChildren(element('p', answer.error.message, 'error'), again, logInNew)
    }
    return answer.ok
  }

  async function logIn(slotKey?: string) {
    if (busy) return
    const giveBackFocus = holdFocus(place)
    setBusy(true)
    say(`열린 ${center} 로그인 창에서 로그인을 완료해 주세요.`)
    const answer = await market.logIn(slotKey)
    setBusy(false)
    if (!page.isActive()) return
    if (answer.ok) {
      const { slotKey: newest, account, alreadyLoggedIn } = answer.data
      say('')
      if (account) showAccounts([account])
      else if (!(await list(newest))) return
      say(alreadyLoggedIn ? market.alreadyLoggedIn : market.loaded)
    } else say(answer.error.code === 'LOGIN_CANCELLED' ? '' : answer.error.message, true)
    giveBackFocus()
    // The login button that had the focus is gone: the account's shops come next.
    if (document.activeElement === document.body) {
      accounts.querySelector<HTMLElement>('.newest :enabled')?.focus()
    }
  }

  async function createSelected() {
    const rows = table.selected
    const giveBackFocus = holdFocus(place)
    setBusy(true)
    table.lock(true)
    const failures: string[] = []
    let added: string | undefined
    for (const row of rows) {
      row.result.textContent = '추가 중…'
      // One at a time: the backend gets no burst of requests, and leaving the flow stops the rest.
      const answer = await addStore(market, row)
      if (!page.isActive()) {
        setBusy(false)
        return
      }
      if (answer.ok) added ??= answer.data
      else failures.push(convertErrorMessage(answer.error, `${shopAsObject} 추가하지 못했습니다.`))
      row.result.textContent = answer.ok ? '성공' : `실패 · ${failures.at(-1)}`
      row.result.classList.toggle('error', !answer.ok)
    }
    setBusy(false)
    table.lock(false)
    update()
    const outcome =
      failures.length > 0 ? `추가 실패: ${failures.join(' / ')}` : `선택한 ${shopAsObject} 추가했습니다.`
    say(outcome, failures.length > 0)
    if (added === undefined) giveBackFocus()
    else {
      // The notice disappears when the new store opens.
      if (failures.length > 0) alert(outcome)
      page.openAdded(added)
    }
  }

  if (market.listAccounts) void list()
  else showAccounts([])
}

/** Returns the id of the new store. A store of the web edition is taken over with its settings. */
async function addStore({ type }: AddMarket, row: ShopRow): Promise<IpcResult<string>> {
  const { slotKey, shop, check } = row
  const { credentials, registeredStoreId } = shop
  const title = row.title.value.trim()
  const answer = registeredStoreId
    ? await ask(kovela.stores.convert(registeredStoreId, { title, credentials }, slotKey))
    : await ask(kovela.stores.create({ title, marketplaceType: type, credentials }, slotKey))
  if (!answer.ok) return answer
  const created = 'store' in answer.data ? answer.data.store : answer.data
  const storeId = created.storeId || registeredStoreId || ''
  check.checked = false
  row.shop = { ...shop, registeredStoreId: storeId, registeredTitle: title, registeredManagedBy: 'app' }
  return { ok: true, data: storeId }
}
