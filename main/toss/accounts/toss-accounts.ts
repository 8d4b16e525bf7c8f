import { MINUTE } from '../../../shared/base/time'
import type { LoginStatus } from '../../../shared/market/login'
import type { Store } from '../../../shared/stores/store-record'
import { marketOf } from '../../../shared/stores/stores'
import type { TossAccountLogin } from '../../../shared/toss/accounts'
import type { Clock } from '../../base/clock'
import type { FileOf } from '../../base/state-file'
import { classifyError } from '../../diagnostics/classify'
import { diag } from '../../diagnostics/diag'
import { askTwice } from '../../market/center/ask-twice'
import { CenterSlotLock } from '../../market/center/center-slot-lock'
import { AccountPages } from '../../market/center/kept-page'
import { shownFailure } from '../../market/center/shown-failure'
import { LoggedOutError } from '../../market/traffic/market-governor'
import type { AccountSlot } from '../../market/market-session'
import { RecentChecks } from '../../market/center/recent-checks'
import { TossRequestError } from '../toss-error'
import { type AccountCheckDeps, askAccount, type AskOptions } from './account-check'
import { openTossSlots, type TossAccount, type TossSlot, type TossSlots } from './toss-slots'

export interface TossAccountsDeps extends AccountCheckDeps {
  file: FileOf
  clock: Clock
}

/** A store as the work in the seller center needs it. */
export interface TossStore {
  storeId: string
  title: string
  /** The number of its shop. */
  merchantId: number
}

/** One of the ways to work in an account. Only one job at a time may use its page. */
interface AccountQueue {
  readonly lock: CenterSlotLock
  readonly pages: AccountPages
}

/** Work asks less often whether the account is still logged in, because it meets a lost login by itself. */
const WORK_CHECK_LIFE_MS = 5 * MINUTE
const PAGE_IDLE_MS = 10 * MINUTE

const WRONG_ACCOUNT =
  '이 토스쇼핑 로그인 계정에 해당 상점이 없습니다. 이 상점을 관리하는 토스 계정으로 다시 로그인하세요.'

/**
 * Knows which Toss accounts of this computer are logged in, and which shops they have. A check is one request in the
 * account's browser session, and none when the account is known to be logged out.
 */
export class TossAccounts {
  readonly slots: TossSlots
  /** Work on orders doesn't wait for work on products, which may take hours. */
  readonly queues: Readonly<Record<'orders' | 'products', AccountQueue>>
  #stores: readonly Store[] = []
  readonly #checks: RecentChecks<TossAccount>

  constructor(private readonly deps: TossAccountsDeps) {
    this.slots = openTossSlots(deps)
    this.#checks = new RecentChecks(deps)
    const queue = () => ({
      lock: new CenterSlotLock(deps),
      pages: new AccountPages({ ...deps, idleMs: PAGE_IDLE_MS }),
    })
    this.queues = { orders: queue(), products: queue() }
  }

  /** Call it with every new list of stores. */
  setStores(stores: readonly Store[]) {
    this.#stores = stores.filter((store) => marketOf(store) === 'toss' && store.storeId)
    this.slots.setStores(new Map(this.#stores.map((store) => [store.storeId, merchantIdIn(store)])))
  }

  removeStore(storeId: string) {
    const slot = this.slots.get(storeId)
    this.#stores = this.#stores.filter((store) => store.storeId !== storeId)
    this.slots.removeStore(storeId)
    if (slot !== undefined) this.closePages(slot)
  }

  /** Undefined for a store without a shop. It can't be logged in. */
  storeOf(storeId: string): TossStore | undefined {
    const store = this.#stores.find((known) => known.storeId === storeId)
    const merchantId = store && merchantIdIn(store)
    return merchantId === undefined ? undefined : { storeId, title: store?.title ?? '', merchantId }
  }

  /** Returns the slot that the person has chosen for a store of this shop. */
  selectedMerchantSlot(slotKey: string, merchantId: string): TossSlot {
    const slot = this.slots.all.find(({ slotId }) => slotId === slotKey)
    if (!slot?.merchants.some((merchant) => String(merchant.merchantId) === merchantId)) {
      throw new Error('선택한 계정의 토스쇼핑 상점을 다시 불러와 주세요.')
    }
    return slot
  }

  /** Whether the store can be used: its account is logged in and has its shop. Never rejects. */
  async checkStatus(storeId: string): Promise<LoginStatus> {
    const slot = this.slots.get(storeId)
    if (slot === undefined) return { state: 'logged-out' }
    const sessionLabel = slot.label
    try {
      return { ...(await this.#statusOn(slot, storeId)), sessionLabel }
    } catch (error) {
      const answered = error instanceof TossRequestError || classifyError(error) === 'drift'
      const message = answered ? shownFailure(error) : '토스쇼핑에 연결할 수 없습니다.'
      return { state: 'error', message, sessionLabel }
    }
  }

  /** The same for work that is about to begin. Rejects with the reason when Toss could not be asked. */
  async statusForWork(storeId: string): Promise<LoginStatus> {
    const slot = this.slots.get(storeId)
    return slot === undefined ? { state: 'logged-out' } : this.#statusOn(slot, storeId, WORK_CHECK_LIFE_MS)
  }

  /** Who was logged in when the last work began. */
  accountForWork(slot: AccountSlot): Promise<TossAccount> {
    return this.#check(slot, {}, WORK_CHECK_LIFE_MS)
  }

  /** Asks anew, for a login window. */
  async askForLogin(slot: TossSlot): Promise<TossAccount> {
    this.forgetCheck(slot)
    return this.#check(slot, { login: true })
  }

  /** Call it when the account may have been logged out. */
  forgetCheck({ slotId }: AccountSlot) {
    this.#checks.forget(slotId)
  }

  /** Whether the account has the store's shop. Without a store any account will do. */
  statusOf({ merchants }: Pick<TossAccount, 'merchants'>, storeId?: string): LoginStatus {
    const merchantId = storeId === undefined ? undefined : this.storeOf(storeId)?.merchantId
    return merchantId === undefined || merchants.some((merchant) => merchant.merchantId === merchantId)
      ? { state: 'logged-in' }
      : { state: 'wrong-account', message: WRONG_ACCOUNT }
  }

  /** Call it when a login has finished. Keeps it across restarts. */
  async loggedIn(slot: TossSlot, account: TossAccount) {
    this.slots.loggedIn(slot, account)
    // The next work asks anew: a check from before the login may have ended after it.
    this.forgetCheck(slot)
    // The account is logged in, even if a restart will lose that.
    await this.deps.shell
      .session(slot.partition)
      .cookies.flush()
      .catch(() =>
        diag.log({
          level: 'warn',
          area: 'toss',
          operation: 'login',
          code: 'COOKIE_SAVE_FAILED',
          message: '토스쇼핑 로그인 쿠키를 저장하지 못했습니다.',
        }),
      )
  }

  /** What the person is shown after adding an account. */
  accountLogin(slot: TossSlot): TossAccountLogin {
    const { slotId, merchantUserId, merchants } = slot
    return {
      slotKey: slotId,
      alreadyLoggedIn: this.slots.all.some(
        (other) => other.slotId !== slotId && other.merchantUserId === merchantUserId,
      ),
      merchants: merchants.map(({ merchantId, merchantName }) => {
        const store = this.#stores.find((known) => merchantIdIn(known) === merchantId)
        return {
          merchantId: String(merchantId),
          merchantName,
          registeredStoreId: store?.storeId,
          registeredTitle: store?.title,
          registeredManagedBy: store?.managedBy,
        }
      }),
    }
  }

  /** Call it when Toss has said that the account is logged out. `askedAt`: it may have logged in since then. */
  loggedOut(slot: AccountSlot, askedAt: number) {
    this.forgetCheck(slot)
    // During its first login an account is not logged in yet. Nobody needs to be told.
    const wasLoggedIn = this.slots.all.some(
      ({ slotId, loggedInAt }) => slotId === slot.slotId && loggedInAt > 0,
    )
    if (wasLoggedIn && !this.slots.hasLoggedInSince(slot, askedAt))
      this.deps.governor.seemsLoggedOut('toss', slot.slotId)
  }

  /** Another account may log in: what a page of the present one still receives would overwrite its login. */
  loginBegins(slot: TossSlot) {
    this.forgetCheck(slot)
    this.closePages(slot)
  }

  /**
   * Logs the account out, and with it all its stores, when its present work has ended. `assertFree` throws if that is no
   * longer possible then.
   */
  async logOut(slot: TossSlot, assertFree: () => void) {
    const { slotId, partition } = slot
    const { orders, products } = this.queues
    await products.lock.run(slotId, () =>
      orders.lock.run(slotId, async () => {
        assertFree()
        // Before the login is deleted: an answer to one of its pages would bring it back.
        this.closePages(slot)
        await this.deps.shell.session(partition).clear()
        this.forgetCheck(slot)
        this.deps.governor.markLoggedOut('toss', slotId)
      }),
    )
  }

  /** Forgets an account whose first login never finished. */
  async removeSlot(slot: TossSlot) {
    this.slots.remove(slot)
    this.forgetCheck(slot)
    await this.deps.shell.session(slot.partition).clear()
  }

  /** The next work opens new pages. Work that is using one keeps it to the end. */
  closePages({ slotId }: AccountSlot) {
    for (const { pages } of Object.values(this.queues)) pages.close(slotId)
  }

  /** Call it when the application ends. */
  stop() {
    for (const { pages } of Object.values(this.queues)) pages.closeAll()
  }

  async #statusOn(slot: TossSlot, storeId: string, maxAgeMs?: number): Promise<LoginStatus> {
    if (this.deps.governor.isLoggedOut('toss', slot.slotId)) return { state: 'logged-out' }
    try {
      const status = this.statusOf(await this.#check(slot, {}, maxAgeMs), storeId)
      const hadShop = this.statusOf(slot, storeId).state === 'logged-in'
      if (status.state === 'logged-in' || !hadShop) return status
      // One short list of shops must not take a store from its login.
      this.forgetCheck(slot)
      return this.statusOf(await this.#check(slot, {}), storeId)
    } catch (error) {
      if (error instanceof LoggedOutError) return { state: 'logged-out' }
      throw error
    }
  }

  #check(slot: AccountSlot, options: AskOptions, maxAgeMs?: number): Promise<TossAccount> {
    const ask = async () => {
      const askedAt = this.deps.clock.now()
      try {
        const account = await askTwice(() => askAccount(this.deps, slot, options))
        this.deps.governor.seemsLoggedIn('toss', slot.slotId)
        return account
      } catch (error) {
        if (error instanceof LoggedOutError) this.loggedOut(slot, askedAt)
        throw error
      }
    }
    return this.#checks.get(slot.slotId, ask, maxAgeMs)
  }
}

function merchantIdIn({ credentials }: Store): number | undefined {
  const merchantId = Number(credentials?.toss?.merchantId)
  return merchantId > 0 ? merchantId : undefined
}
