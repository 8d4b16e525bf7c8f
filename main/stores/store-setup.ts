import { createHash } from 'node:crypto'
import type { AppSettings } from '../../shared/account/settings-record'
import type { Store } from '../../shared/stores/store-record'
import { type StoreSetupInput, storeSetupSteps } from '../../shared/stores/store-setup'
import type { StoreSetupView } from '../../shared/stores/store-setup-record'
import { centerSetupSaved, isOurs, marketOf } from '../../shared/stores/stores'
import type { LoginState } from '../../shared/market/login'
import type { StoreCollection } from '../../shared/orders/snapshot'
import { isOwnerclanCredentialError } from '../../shared/ownerclan/credential-error'
import { classifyOrderError } from '../../shared/ownerclan/order-error'
import { SECOND } from '../../shared/base/time'
import { type Clock, withDeadline } from '../base/clock'
import { isAccountFailure } from '../ownerclan/request-error'
import type { OwnerclanVerification } from '../ownerclan/purchases/verification'
import type { StoreMarketplaces } from './marketplaces'

interface StoreSetupDeps {
  listStores: () => Promise<Store[]>
  settings: () => AppSettings
  marketplaces: StoreMarketplaces
  /** The store's last collection of orders. */
  collectionOf: (storeId: string) => StoreCollection | undefined
  ownerclan: {
    verification: OwnerclanVerification
    /** Logs in anew, even if a token is still valid. */
    verifyLogin: (userName: string, password: string) => Promise<unknown>
    /** Asks the supplier to let this account read products. Runs in the background and never throws. */
    registerPartner: (storeId: string, userName: string) => void
  }
  clock: Clock
}

/** How long a list of stores waits for the supplier. Later results appear in the next list. */
const PATIENCE_MS = 5 * SECOND

/** Tells what each store still needs, and finds out whether its supplier account works. */
export class StoreSetup {
  readonly #checks = new Map<string, Promise<void>>()
  /** Accounts that were checked or registered since the start: each is tried once a run. */
  readonly #checked = new Set<string>()
  readonly #registered = new Set<string>()

  constructor(private readonly deps: StoreSetupDeps) {}

  /** The checklists of all our stores. */
  readonly storeSetupViews = async (): Promise<StoreSetupView[]> => {
    const stores = (await this.deps.listStores()).filter(isOurs)
    await this.ensureOwnerclanChecked(stores)
    return Promise.all(stores.map((store) => this.#storeSetupView(store, stores)))
  }

  /** Leaves the login out, because that would ask the center. */
  isIncomplete(store: Store): boolean {
    return storeSetupSteps(this.#storeSetupInput(store)).some(({ state }) => state !== 'done')
  }

  /** Checks the store's saved supplier account with a login. Never rejects. */
  verifyStoredOwnerclan(store: Store): Promise<void> {
    const { storeId } = store
    const check: Promise<void> = this.#verify(store, () => this.#checks.get(storeId) === check).finally(
      () => {
        if (this.#checks.get(storeId) === check) this.#checks.delete(storeId)
      },
    )
    this.#checks.set(storeId, check)
    return check
  }

  /** Call it when the supplier has accepted this account. */
  confirm(storeId: string, userName: string) {
    const { verification, registerPartner } = this.deps.ownerclan
    // A check that still runs may be about the previous account.
    this.#checks.delete(storeId)
    verification.verified(storeId, userName)
    registerPartner(storeId, userName.trim())
  }

  /** Checks each saved account that is not known to work, and waits at most a few seconds for the results. */
  async ensureOwnerclanChecked(stores: readonly Store[]): Promise<void> {
    const { clock, ownerclan } = this.deps
    const checks: Promise<void>[] = []
    for (const store of stores.filter(isOurs)) {
      const userName = accountOf(store)
      if (userName === undefined) continue
      const { storeId } = store
      const account = accountKey(store)
      const record = ownerclan.verification.get(storeId)
      if (record?.userName === userName) {
        // The account may have been verified without being registered.
        if (!this.#registered.has(account)) ownerclan.registerPartner(storeId, userName)
        this.#registered.add(account)
      } else {
        // One that was refused may have been corrected on another computer.
        const running = this.#checks.get(storeId)
        if (running !== undefined) checks.push(running)
        else if (!this.#checked.has(account)) checks.push(this.verifyStoredOwnerclan(store))
        this.#checked.add(account)
      }
    }
    if (checks.length > 0) await withDeadline(clock, PATIENCE_MS, () => Promise.all(checks)).catch(() => {})
  }

  async #verify(store: Store, isLatest: () => boolean): Promise<void> {
    const { verifyLogin, verification } = this.deps.ownerclan
    const { storeId, ownerclanUserName = '', ownerclanPassword = '' } = store
    if (accountOf(store) === undefined) return
    try {
      await verifyLogin(ownerclanUserName, ownerclanPassword)
      if (isLatest()) this.confirm(storeId, ownerclanUserName)
    } catch (error) {
      // Other failures are temporary and say nothing about the account.
      if (!isLatest() || !isAccountFailure(error)) return
      verification.failed(storeId, error.message)
      this.#checked.add(accountKey(store))
    }
  }

  async #storeSetupView(store: Store, all: readonly Store[]): Promise<StoreSetupView> {
    const { storeId, title } = store
    const { naver, toss, st11 } = this.deps.marketplaces
    const marketplaceType = marketOf(store)
    // Not an index: the backend may name a marketplace that this version does not know.
    const market = marketplaceType === 'toss' ? toss : marketplaceType === 'st11' ? st11 : naver
    const { state } = await market.checkStatus(storeId)
    const steps = storeSetupSteps(this.#storeSetupInput(store, state))
    return {
      storeId,
      title,
      marketplaceType,
      steps,
      complete: steps.every((step) => step.state === 'done'),
      ownerclanSources: all.flatMap((other) => {
        const userName = accountOf(other)
        const works =
          userName !== undefined && this.deps.ownerclan.verification.get(other.storeId)?.userName === userName
        return works && other !== store ? [{ storeId: other.storeId, title: other.title, userName }] : []
      }),
    }
  }

  #storeSetupInput(store: Store, login?: LoginState): StoreSetupInput {
    const settings = this.deps.settings()
    const { storeId, ownerclanUserName, ownerclanPassword, phoneNumber, serviceCenterPhone } = store
    const marketplaceType = marketOf(store)
    const record = this.deps.ownerclan.verification.get(storeId)
    const { ownerclan, collectedAt = Number.POSITIVE_INFINITY } = this.deps.collectionOf(storeId) ?? {}
    const refused = ownerclan?.state === 'error' && isOwnerclanCredentialError(ownerclan.message)
    // The seller may have corrected the account since that collection.
    const worksAgain = record?.userName !== undefined && record.at > collectedAt
    const error = refused && !worksAgain ? ownerclan.message : record?.error
    return {
      marketplaceType,
      login,
      ownerclanUserName,
      hasOwnerclanPassword: Boolean(ownerclanPassword),
      ownerclanVerifiedUser: record?.userName,
      // What the supplier answers is no text for a seller.
      ownerclanError: error && classifyOrderError(error).message,
      centerSetupSaved: centerSetupSaved(settings, storeId, marketplaceType),
      kakaoNotify: settings.orderKakaoNotify,
      phoneNumber,
      serviceCenterPhone,
    }
  }
}

const accountKey = ({ storeId, ownerclanUserName, ownerclanPassword }: Store) =>
  createHash('sha256')
    .update(JSON.stringify([storeId, ownerclanUserName, ownerclanPassword]))
    .digest('hex')

/** The user name of the store's supplier account. Undefined unless a password is saved with it. */
export const accountOf = ({ ownerclanUserName, ownerclanPassword }: Store): string | undefined =>
  (ownerclanPassword && ownerclanUserName?.trim()) || undefined
