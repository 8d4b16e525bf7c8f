import type { Shell } from '../../../platform/shell'
import { MINUTE, SECOND } from '../../../shared/base/time'
import type { LoginStatus } from '../../../shared/market/login'
import type { Store } from '../../../shared/stores/store-record'
import { marketOf } from '../../../shared/stores/stores'
import type { TossMerchantView } from '../../../shared/toss/accounts'
import type { Clock } from '../../base/clock'
import { messageOf } from '../../base/errors'
import { classifyError } from '../../diagnostics/classify'
import { CenterSlotLock } from '../../market/center-slot-lock'
import { AccountPages } from '../../market/kept-page'
import { LoggedOutError, type MarketGovernor } from '../../market/market-governor'
import { blockTextOf, type TossReply } from '../envelope'
import type { TossGuard } from '../guard'
import { APIS, CENTER, FRONTEND_SERVICE } from '../hosts'
import { noConnection, serverSilent, TossRequestError } from '../toss-error'
import { accountIn, type TossAccount } from './toss-account'
import { hasMerchant, isMerchantId, TossSessions, type TossSessionSlot } from './toss-sessions'

export interface TossAccountsDeps {
  dataFolder: string
  clock: Clock
  governor: MarketGovernor
  shell: Pick<Shell, 'session'>
  guard: TossGuard
}

interface Check {
  account: Promise<TossAccount>
  /** Undefined while the check is under way. */
  endedAt?: number
}

/** What a queue before an account needs: only one job at a time may use its page. */
export interface AccountQueue {
  readonly lock: CenterSlotLock
  readonly pages: AccountPages
}

const ACCOUNT_REQUEST = {
  method: 'GET',
  host: 'merchant',
  path: '/v3/shopping-merchant/my-info-result',
} as const
const ACCOUNT_TIMEOUT = '토스쇼핑 계정 확인 시간 초과'

/** How long a check answers the question whether an account is logged in. */
const STATUS_LIFE_MS = 30 * SECOND
/** The same for work in the center, which meets a lost login by itself. */
const WORK_LIFE_MS = 5 * MINUTE
const PAGE_IDLE_MS = 10 * MINUTE

/**
 * Knows which Toss accounts of this computer are logged in, and which shops they have. A check is one request in the
 * account's browser session, and none when the account is known to be logged out.
 */
export class TossAccounts {
  readonly slots: TossSessions
  /** Each account has two queues, so that order work does not wait for products, which may take hours. */
  readonly orders: AccountQueue
  readonly products: AccountQueue
  #stores: readonly Store[] = []
  readonly #checks = new Map<string, Check>()
  /** How often each account has logged in, to tell what was asked before a login. */
  readonly #logins = new Map<string, number>()

  constructor(private readonly deps: TossAccountsDeps) {
    this.slots = new TossSessions(deps)
    const queue = () => ({
      lock: new CenterSlotLock(deps),
      pages: new AccountPages({ ...deps, idleMs: PAGE_IDLE_MS }),
    })
    this.orders = queue()
    this.products = queue()
  }

  setStores(stores: readonly Store[]) {
    this.#stores = stores.filter((store) => marketOf(store) === 'toss' && store.storeId)
    this.slots.setStores(
      new Map(
        this.#stores.flatMap((store) =>
          [merchantIdOf(store)].filter(isMerchantId).map((id) => [store.storeId, id]),
        ),
      ),
    )
  }

  removeStore(storeId: string) {
    const slot = this.slots.get(storeId)
    this.#stores = this.#stores.filter((store) => store.storeId !== storeId)
    this.slots.removeStore(storeId)
    if (slot !== undefined) this.closePages(slot)
  }

  merchantIdOf(storeId: string): number | undefined {
    const store = this.#stores.find((known) => known.storeId === storeId)
    const merchantId = store && merchantIdOf(store)
    return isMerchantId(merchantId) ? merchantId : undefined
  }

  /** The account's shops, with the stores that use them already. */
  merchantViews({ merchants }: TossSessionSlot): TossMerchantView[] {
    return merchants.map(({ merchantId, merchantName }) => {
      const store = this.#stores.find((known) => merchantIdOf(known) === merchantId)
      return {
        merchantId: String(merchantId),
        merchantName,
        registeredStoreId: store?.storeId,
        registeredTitle: store?.title,
        registeredManagedBy: store?.managedBy,
      }
    })
  }

  /** Whether the store can be used. Never rejects. */
  async checkStatus(storeId: string): Promise<LoginStatus> {
    const slot = this.slots.get(storeId)
    if (slot === undefined) return { state: 'logged-out' }
    const sessionLabel = slot.label
    try {
      return { ...(await this.#statusOn(slot, storeId, STATUS_LIFE_MS)), sessionLabel }
    } catch (error) {
      const answered = error instanceof TossRequestError || classifyError(error) === 'drift'
      const message = answered ? messageOf(error) : '토스쇼핑에 연결할 수 없습니다.'
      return { state: 'error', message, sessionLabel }
    }
  }

  /** The same for work that is about to begin. Rejects with the reason why the account could not be asked. */
  async checkForWork(storeId: string): Promise<LoginStatus> {
    const slot = this.slots.get(storeId)
    return slot === undefined ? { state: 'logged-out' } : this.#statusOn(slot, storeId, WORK_LIFE_MS)
  }

  /** Asks anew for a login window, also during a pause and for an account that is known to be logged out. */
  async checkLogin(slot: TossSessionSlot): Promise<TossAccount> {
    this.forgetCheck(slot)
    return this.#account(slot, STATUS_LIFE_MS, true)
  }

  /** The account that the last check has found. */
  currentAccount(slot: TossSessionSlot): Promise<TossAccount> {
    return this.#account(slot, WORK_LIFE_MS)
  }

  /** The next work asks again who is logged in. */
  forgetCheck({ slotId }: Pick<TossSessionSlot, 'slotId'>) {
    this.#checks.delete(slotId)
  }

  /** Whether the account has the store's shop. Every account has the shop of no store. */
  statusOf(account: TossAccount, storeId?: string): LoginStatus {
    const merchantId = storeId === undefined ? undefined : this.merchantIdOf(storeId)
    return merchantId === undefined || hasMerchant(account, merchantId)
      ? { state: 'logged-in' }
      : { state: 'wrong-account', message: WRONG_ACCOUNT }
  }

  /** Call it when a login has finished. Saves it, and allows work for the account again. */
  async loggedIn(slot: TossSessionSlot, { merchantUserId, merchants }: TossAccount) {
    this.slots.loggedIn(slot, merchantUserId, merchants)
    this.#logins.set(slot.slotId, this.loginsOf(slot) + 1)
    this.forgetCheck(slot)
    this.deps.governor.markLoggedIn('toss', slot.slotId)
    await this.deps.shell.session(slot.partition).cookies.flush()
  }

  /** Remember it when a request leaves, for `loggedOut`. */
  loginsOf({ slotId }: Pick<TossSessionSlot, 'slotId'>): number {
    return this.#logins.get(slotId) ?? 0
  }

  /**
   * Toss has said that the account is logged out. `logins` is from the moment when it was asked: an account that has
   * logged in since then stays logged in.
   */
  loggedOut(slot: Pick<TossSessionSlot, 'slotId'>, logins: number) {
    this.forgetCheck(slot)
    if (this.loginsOf(slot) === logins) this.deps.governor.markLoggedOut('toss', slot.slotId)
  }

  /**
   * Logs out the account, and with it all its stores. Waits for its work. `assertFree` throws when a login window has
   * opened meanwhile.
   */
  async logOut(slot: TossSessionSlot, assertFree: () => void) {
    const { slotId, partition } = slot
    await this.products.lock.run(slotId, () =>
      this.orders.lock.run(slotId, async () => {
        assertFree()
        // Close its pages first: the answer to a request of theirs would bring the login back.
        this.closePages(slot)
        await this.deps.shell.session(partition).clear()
        this.loggedOut(slot, this.loginsOf(slot))
      }),
    )
  }

  /** Removes a slot whose first login never finished, with its browser session. */
  async removeSlot(slot: TossSessionSlot) {
    this.slots.remove(slot)
    this.forgetCheck(slot)
    await this.deps.shell.session(slot.partition).clear()
  }

  /** Work that is using a page keeps it to the end. */
  closePages({ slotId }: Pick<TossSessionSlot, 'slotId'>) {
    for (const { pages } of [this.orders, this.products]) pages.close(slotId)
  }

  /** Ends all pages. Call it when the application ends. */
  stop() {
    for (const { pages } of [this.orders, this.products]) pages.closeAll()
  }

  async #statusOn(slot: TossSessionSlot, storeId: string, maxAgeMs: number): Promise<LoginStatus> {
    if (this.deps.governor.isLoggedOut('toss', slot.slotId)) return { state: 'logged-out' }
    try {
      return this.statusOf(await this.#account(slot, maxAgeMs), storeId)
    } catch (error) {
      if (error instanceof LoggedOutError) return { state: 'logged-out' }
      throw error
    }
  }

  /** Joins a check that is under way. */
  #account(slot: TossSessionSlot, maxAgeMs: number, login = false): Promise<TossAccount> {
    const { clock } = this.deps
    const last = this.#checks.get(slot.slotId)
    const age = last && clock.now() - (last.endedAt ?? clock.now())
    // A negative age means that the clock was set back.
    if (last !== undefined && age !== undefined && age >= 0 && age < maxAgeMs) return last.account
    const check: Check = { account: this.#ask(slot, login) }
    this.#checks.set(slot.slotId, check)
    void this.#settle(slot.slotId, check)
    return check.account
  }

  async #settle(slotId: string, check: Check) {
    try {
      await check.account
      check.endedAt = this.deps.clock.now()
    } catch {
      // A newer one may have taken its place.
      if (this.#checks.get(slotId) === check) this.#checks.delete(slotId)
    }
  }

  async #ask(slot: TossSessionSlot, login: boolean): Promise<TossAccount> {
    const { governor, guard } = this.deps
    const logins = this.loginsOf(slot)
    await governor.pace('toss', { ignoreCooldown: login })
    const reply = await this.#send(slot).finally(() => governor.markSent('toss'))
    governor.observe('toss', reply.status, blockTextOf(reply))
    try {
      return accountIn(guard.payloadOf(ACCOUNT_REQUEST, reply))
    } catch (error) {
      if (!(error instanceof TossRequestError) || error.cls !== 'auth') throw error
      this.loggedOut(slot, logins)
      throw new LoggedOutError('toss')
    }
  }

  async #send({ partition }: TossSessionSlot): Promise<TossReply> {
    const { host, path } = ACCOUNT_REQUEST
    const headers = { accept: 'application/json', referer: CENTER, ...FRONTEND_SERVICE }
    try {
      const answer = await this.deps.shell
        .session(partition)
        .fetch(`${APIS[host]}${path}`, { headers, timeoutMs: 10 * SECOND })
      return { status: answer.status, text: answer.text() }
    } catch (cause) {
      const timedOut = cause instanceof Error && cause.name === 'TimeoutError'
      throw timedOut ? serverSilent(ACCOUNT_TIMEOUT, cause) : noConnection(messageOf(cause), cause)
    }
  }
}

const WRONG_ACCOUNT =
  '이 토스쇼핑 로그인 계정에 해당 상점이 없습니다. 이 상점을 관리하는 토스 계정으로 다시 로그인하세요.'

const merchantIdOf = ({ credentials }: Store) => Number(credentials?.toss?.merchantId)
