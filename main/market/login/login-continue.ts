import type { AutoOrderSetting, PerStore } from '../../../shared/account/settings-record'
import type { LoginState, LoginStatus } from '../../../shared/market/login'
import type { MarketplaceType } from '../../../shared/market/marketplace'
import type { KakaoEvent, KakaoEventName } from '../../../shared/notices/kakao-event'
import type { LocalNotice } from '../../../shared/notices/notice-record'
import type { OrdersSnapshot, StoreCollection } from '../../../shared/orders/snapshot'
import { HOUR, MINUTE } from '../../../shared/base/time'
import { assertNever } from '../../base/assert-never'
import type { Clock } from '../../base/clock'
import { reportStray } from '../../base/errors'
import {
  type LoginStoreRow,
  type LoginTarget,
  type OwnerclanAccountError,
  extractOwnerclanErrors,
  groupLoginTargets,
  titleOf,
} from './login-targets'

export interface LoginContinueDeps {
  clock: Pick<Clock, 'now'>
  /** The stores that the application runs. The list may be a few minutes old. */
  stores: () => Promise<LoginStoreRow[]>
  /** Asks the marketplace, unless the account is known to be logged out. */
  preciseStatus: (market: MarketplaceType, storeId: string) => Promise<LoginState>
  /** What the last collection of orders found. Sends no request. */
  lightStatus: () => OrdersSnapshot | undefined
  /** Resolves when the window has closed. `auto`: hidden, and without a person as far as possible. */
  openLogin: (market: MarketplaceType, storeId: string, title: string, auto: boolean) => Promise<LoginStatus>
  isLoginOpen: (market: MarketplaceType, storeId: string) => boolean
  /** Whether the store can be logged in without a person. */
  autoLogin: (market: MarketplaceType, storeId: string) => boolean
  /** Collects the store's data that was missed while it was logged out. */
  recollect: (market: MarketplaceType, storeId: string) => Promise<void>
  autoOrderStores: () => PerStore<AutoOrderSetting>
  notice: (notices: LocalNotice[]) => void
  kakao: (events: KakaoEvent[]) => void
  kakaoDedupeKey: (storeId: string, event: KakaoEventName, identities: string[]) => string
  publish: (snapshot: LoginContinueSnapshot) => void
}

export type LoginCheckTrigger = 'startup' | 'wake' | 'collector' | 'tick'

export interface LoginContinueItem {
  key: string
  label: string
  state: 'waiting' | 'active' | 'done' | 'skipped'
}

export interface OwnerclanBalanceShort {
  storeId: string
  title: string
  since: number
}

export interface LoginContinueSnapshot {
  running: boolean
  /** Accounts that the last check found logged out. */
  pending: { key: string; label: string }[]
  /** The accounts of the current run, or of the last one. */
  items: LoginContinueItem[]
  ownerclan: OwnerclanAccountError[]
  ownerclanBalance: OwnerclanBalanceShort[]
}

/** The time from noticing that an account is logged out to its next login. */
interface Episode {
  since: number
  noticed: boolean
  messageSent: boolean
  /** Never try again: a marketplace locks accounts whose login fails repeatedly. */
  autoLoginFailed: boolean
}

const SUPPRESSED_MS = HOUR
const MESSAGE_AFTER_MS = 30 * MINUTE

/**
 * Keeps the marketplace logins alive. Accounts that can log in without a person are logged in again, one after the
 * other and once for each logout; the seller is notified about all others. It opens no login windows for any other
 * reason.
 */
export class LoginContinue {
  #running = false
  #stopAsked = false
  #rows: LoginStoreRow[] = []
  #pending: LoginTarget[] = []
  #items: LoginContinueItem[] = []
  #ownerclan: OwnerclanAccountError[] = []
  #balanceShort: readonly { storeId: string; since: number }[] = []
  /** Both maps use the key of the target. */
  readonly #episodes = new Map<string, Episode>()
  readonly #suppressedUntil = new Map<string, number>()
  /** When a login or a check last told whether each store is logged in. What was collected before that is outdated. */
  readonly #knownAt = new Map<string, number>()
  /** The seller has logged these stores out, so they are not logged in again automatically. */
  readonly #held = new Set<string>()

  constructor(private readonly deps: LoginContinueDeps) {}

  /** Resolves when the run that it started has ended. After a collection it doesn't wait for the run. */
  async check(trigger: LoginCheckTrigger): Promise<void> {
    const { stores, clock, lightStatus, autoOrderStores } = this.deps
    this.#rows = await stores()
    const targets = groupLoginTargets(this.#rows)
    const now = clock.now()
    const orders = lightStatus()
    this.#ownerclan = extractOwnerclanErrors(orders, autoOrderStores())
    switch (trigger) {
      case 'startup':
      case 'wake':
        await this.#checkEach(targets, now)
        return
      case 'collector':
        this.#checkCollected(targets, orders, now)
        return
      case 'tick':
        await this.#checkEveryMinute(targets, orders, now)
        return
      default:
        assertNever(trigger)
    }
  }

  /** Logs in these accounts, or all that are logged out, one after the other. Does nothing while a run is under way. */
  async start(given?: readonly LoginTarget[]): Promise<void> {
    if (this.#running) return
    this.#running = true
    try {
      const targets = given ?? (await this.#loggedOutTargets())
      if (targets.length === 0) return
      this.#items = targets.map(({ key, label }) => ({ key, label, state: 'waiting' }))
      this.#publish()
      for (const [position, target] of targets.entries()) {
        await this.#continue(target, this.#items[position]!, position === 0)
        this.#publish()
      }
    } finally {
      this.#running = false
      this.#stopAsked = false
      this.#publish()
    }
  }

  /** Logs in the accounts of these stores, as far as that needs no person. */
  async recover(market: MarketplaceType, storeIds: readonly string[]): Promise<void> {
    if (this.#running || storeIds.length === 0) return
    const targets = groupLoginTargets(await this.deps.stores())
    const now = this.deps.clock.now()
    const ready = targets.filter(
      (target) =>
        target.market === market &&
        target.storeIds.some((storeId) => storeIds.includes(storeId)) &&
        this.#mayStart(target),
    )
    if (this.#running || ready.length === 0) return
    for (const { key } of ready) this.#episode(key, now)
    await this.start(ready)
  }

  /** Ends the run after the window that is open now. */
  stop() {
    this.#stopAsked = this.#running
  }

  snapshot(): LoginContinueSnapshot {
    const titles = new Map(this.#rows.map((row) => [row.storeId, titleOf(row)]))
    return {
      running: this.#running,
      pending: this.#pending.map(({ key, label }) => ({ key, label })),
      items: this.#items.map((item) => ({ ...item })),
      ownerclan: [...this.#ownerclan],
      ownerclanBalance: this.#balanceShort.map(({ storeId, since }) => ({
        storeId,
        title: titles.get(storeId) ?? storeId,
        since,
      })),
    }
  }

  /** Replaces the list of stores whose supplier account has run out of money. */
  setOwnerclanBalance(list: readonly { storeId: string; since: number }[]) {
    this.#balanceShort = list
    this.#publish()
  }

  /** Forgets whose logins were checked last: the next person must not see their stores. */
  signedOut() {
    this.#rows = []
    this.#pending = []
    this.#ownerclan = []
    this.#publish()
  }

  /** Returns what takes that back when the stores stay logged in after all. */
  holdAuto(storeIds: readonly string[]): () => void {
    const added = storeIds.filter((storeId) => !this.#held.has(storeId))
    for (const storeId of added) this.#held.add(storeId)
    return () => {
      for (const storeId of added) this.#held.delete(storeId)
    }
  }

  /** Call it after a confirmed login. */
  releaseAuto(storeIds: readonly string[]) {
    for (const storeId of storeIds) this.#held.delete(storeId)
    this.#learned(storeIds)
  }

  isAutoHeld(storeId: string): boolean {
    return this.#held.has(storeId)
  }

  /**
   * Asks the marketplace about one account at a time. After a start or a sleep, no collection has read the current
   * states yet.
   */
  async #checkEach(targets: readonly LoginTarget[], now: number) {
    const lost: LoginTarget[] = []
    for (const target of targets) {
      const state = await this.deps.preciseStatus(target.market, target.storeIds[0]!)
      if (state !== 'error') this.#learned(target.storeIds)
      if (state === 'logged-out') {
        this.#episode(target.key, now)
        lost.push(target)
      } else if (state !== 'error') {
        // After an error the state is unknown. Ending the episode then could lead to a second automatic try for the
        // same logout.
        this.#episodes.delete(target.key)
      }
    }
    this.#pending = lost
    this.#publish()
    const ready = lost.filter((target) => this.#mayStart(target))
    this.#notify(
      lost.filter((target) => !ready.includes(target)),
      now,
    )
    if (ready.length > 0) await this.start(ready)
  }

  #checkCollected(targets: readonly LoginTarget[], orders: OrdersSnapshot | undefined, now: number) {
    const { fresh } = this.#observe(targets, orders, now)
    const ready = this.#readyOf(fresh, fresh, now)
    this.#publish()
    // Not waited for, because its window may wait for a person for hours.
    if (ready.length > 0) this.start(ready).catch(reportStray)
  }

  async #checkEveryMinute(targets: readonly LoginTarget[], orders: OrdersSnapshot | undefined, now: number) {
    const { lost, fresh } = this.#observe(targets, orders, now)
    for (const target of lost) {
      const episode = this.#episode(target.key, now)
      if (episode.messageSent || now - episode.since < MESSAGE_AFTER_MS) continue
      episode.messageSent = true
      this.deps.kakao([this.#messageOf(target, episode)])
    }
    const ready = this.#readyOf(lost, fresh, now)
    if (ready.length > 0) await this.start(ready)
    this.#publish()
  }

  /**
   * Returns those that can log in now without a person, and none during a run. The seller hears of the others among those
   * whose logout is news.
   */
  #readyOf(lost: readonly LoginTarget[], fresh: readonly LoginTarget[], now: number): LoginTarget[] {
    const ready = this.#running ? [] : lost.filter((target) => this.#mayStart(target))
    this.#notify(
      fresh.filter((target) => !ready.includes(target)),
      now,
    )
    return ready
  }

  /**
   * Updates the episodes from the last collection. Returns the accounts that are logged out, and those of which nobody
   * knew that yet.
   */
  #observe(targets: readonly LoginTarget[], orders: OrdersSnapshot | undefined, now: number) {
    const known = new Set(this.#episodes.keys())
    const rows = new Map(orders?.stores.map((row) => [row.storeId, row]))
    const lost = targets.filter(({ key, storeIds }) => {
      const found = new Set(storeIds.map((storeId) => this.#newsIn(rows.get(storeId), now)))
      if (found.has('logged-out')) {
        this.#episode(key, now)
        return true
      }
      // Stores that were skipped or not read since tell nothing. Neither does an error when a login has failed: the same
      // wrong password would be tried again.
      const hasFailed = this.#episodes.get(key)?.autoLoginFailed === true
      if (found.has('ok') || found.has('wrong-account') || (found.has('error') && !hasFailed)) {
        this.#episodes.delete(key)
      }
      return false
    })
    this.#pending = lost
    return { lost, fresh: lost.filter(({ key }) => !known.has(key)) }
  }

  /** What a collection found out about the login, unless something newer is known. */
  #newsIn(row: StoreCollection | undefined, now: number): StoreCollection['state'] | undefined {
    if (row === undefined) return undefined
    const { storeId, state, collectedAt = 0 } = row
    // In case the clock was set back.
    const knownAt = Math.min(this.#knownAt.get(storeId) ?? 0, now)
    this.#knownAt.set(storeId, knownAt)
    return collectedAt >= knownAt ? state : undefined
  }

  #learned(storeIds: readonly string[]) {
    const now = this.deps.clock.now()
    for (const storeId of storeIds) this.#knownAt.set(storeId, now)
  }

  async #loggedOutTargets(): Promise<LoginTarget[]> {
    const lost: LoginTarget[] = []
    for (const target of groupLoginTargets(await this.deps.stores())) {
      const state = await this.deps.preciseStatus(target.market, target.storeIds[0]!)
      if (state === 'logged-out') lost.push(target)
    }
    return lost
  }

  async #continue(target: LoginTarget, item: LoginContinueItem, first: boolean) {
    const { clock, isLoginOpen, openLogin, recollect } = this.deps
    const { key, market, storeIds, label } = target
    const storeId = storeIds[0]!
    const skip = () => {
      item.state = 'skipped'
      this.#suppressedUntil.set(key, clock.now() + SUPPRESSED_MS)
    }
    if (this.#stopAsked || isLoginOpen(market, storeId)) {
      skip()
      return
    }
    // The previous login may have been for the same Naver ID, so check first.
    if (!first && (await this.#isLoggedIn(market, storeId))) {
      item.state = 'done'
      this.#revived(target)
      return
    }
    const auto = this.#isAutoEligible(target)
    item.state = 'active'
    this.#publish()
    const status = await openLogin(market, storeId, label, auto).catch(() => undefined)
    if (status?.state === 'logged-in') {
      item.state = 'done'
      this.#revived(target)
      this.releaseAuto(storeIds)
      // If it fails, the store is collected again at the regular time.
      await recollect(market, storeId).catch(() => {})
      return
    }
    skip()
    if (!auto) return
    const now = clock.now()
    this.#episode(key, now).autoLoginFailed = true
    this.#notify([target], now)
  }

  async #isLoggedIn(market: MarketplaceType, storeId: string): Promise<boolean> {
    const state = await this.deps.preciseStatus(market, storeId).catch(() => 'error')
    return state === 'logged-in'
  }

  #revived({ key, storeIds }: LoginTarget) {
    this.#learned(storeIds)
    this.#episodes.delete(key)
    this.#suppressedUntil.delete(key)
    this.#pending = this.#pending.filter((target) => target.key !== key)
  }

  /** Whether this account may be logged in without a person, now or later. */
  #isAutoEligible({ key, market, storeIds }: LoginTarget): boolean {
    return (
      this.deps.autoLogin(market, storeIds[0]!) &&
      this.#episodes.get(key)?.autoLoginFailed !== true &&
      !storeIds.some((storeId) => this.isAutoHeld(storeId))
    )
  }

  #mayStart(target: LoginTarget): boolean {
    // Read the clock here, not when the check began: an account may have been skipped since then, and its full hour
    // would look like more than one.
    const now = this.deps.clock.now()
    const left = (this.#suppressedUntil.get(target.key) ?? now) - now
    // More than an hour left means that the clock was set back.
    return this.#isAutoEligible(target) && (left <= 0 || left > SUPPRESSED_MS)
  }

  /** Returns the target's current episode, or begins one. */
  #episode(key: string, now: number): Episode {
    const episode = this.#episodes.get(key) ?? {
      since: now,
      noticed: false,
      messageSent: false,
      autoLoginFailed: false,
    }
    // In case the clock was set back.
    episode.since = Math.min(episode.since, now)
    this.#episodes.set(key, episode)
    return episode
  }

  /** Notifies the seller, once for each episode. */
  #notify(targets: readonly LoginTarget[], now: number) {
    const notices: LocalNotice[] = []
    for (const { key, label, storeIds } of targets) {
      const episode = this.#episode(key, now)
      if (episode.noticed) continue
      episode.noticed = true
      notices.push({
        notificationId: `login-required:${key}:${episode.since}`,
        createdAt: now,
        handler: 'human',
        type: 'login-required',
        title: '마켓 로그인 필요',
        body: `${label} 로그인이 끊겼습니다. 코벨라 앱에서 로그인해 주세요.`,
        storeId: storeIds[0],
        orderSeverity: 'important',
      })
    }
    if (notices.length > 0) this.deps.notice(notices)
  }

  #messageOf({ key, label, storeIds }: LoginTarget, { since }: Episode): KakaoEvent {
    const storeId = storeIds[0]!
    const event = 'auto_order_failure'
    return {
      storeId,
      event,
      dedupeKey: this.deps.kakaoDedupeKey(storeId, event, ['login', key, String(since)]),
      productName: `[로그인] ${label}`.slice(0, 200),
      reason: '마켓 로그인이 30분 넘게 끊겨 주문 수집·자동 발주가 멈췄습니다. 코벨라 앱에서 로그인해 주세요',
    }
  }

  #publish() {
    this.deps.publish(this.snapshot())
  }
}
