import type { Store } from '../../../shared/stores/store-record'
import type { SettingsSyncEngine } from '../../account/settings-sync'
import type { AutomationLeaseManager } from '../../market/automation-lease'
import type { LoginContinue } from '../../market/login/login-continue'
import type { MarketGovernor } from '../../market/market-governor'
import type { InquiryCollecting, Services } from '../services'
import { isOurs } from '../../stores/store-list'

interface SignedInDeps {
  /** Follows the rules of an installed copy, which may take the automatic work over. */
  installed: boolean
  governor: Pick<MarketGovernor, 'detached'>
  lease: Pick<AutomationLeaseManager, 'start' | 'stop' | 'automationOwner' | 'onChanged'>
  collectors: readonly Pick<InquiryCollecting, 'start' | 'stop' | 'setAuto'>[]
  services: Services
  settingsSync: Pick<SettingsSyncEngine, 'start' | 'stop'>
  stores: { listStoresWithAccounts: () => Promise<Store[]>; signedOut: () => void }
  loginContinue: Pick<LoginContinue, 'check'>
  visit: () => void
  showManualTasks: (count: number) => void
}

/** Starts and stops all that works for whoever is signed in. The services themselves live as long as the process. */
export class SignedInLife {
  /** From a sign-in to the sign-out. */
  #term: object | undefined

  constructor(private readonly deps: SignedInDeps) {
    deps.lease.onChanged(() => this.#syncCollectorMode())
  }

  readonly signedIn = (): boolean => this.#term !== undefined

  /**
   * `checkLogins`: a person is there. What begins here outlives their sign-in, so it must not keep the urgency of
   * something that a person waits for.
   */
  readonly start = (userId: string | undefined, checkLogins: boolean) =>
    this.deps.governor.detached(() => this.#start(userId, checkLogins))

  /** Resolves when the automatic work is given back, or could not be. */
  readonly stop = (): Promise<void> => {
    const { lease, collectors, services, settingsSync, stores, showManualTasks } = this.deps
    const released = lease.stop()
    this.#term = undefined
    for (const collector of collectors) collector.stop()
    services.notificationInbox?.stop()
    services.kakao?.stop()
    settingsSync.stop()
    showManualTasks(0)
    stores.signedOut()
    return released
  }

  #start(userId: string | undefined, checkLogins: boolean) {
    const { installed, lease, collectors, services, settingsSync, visit } = this.deps
    this.#term ??= {}
    const claimed = lease.start({ claim: checkLogins && installed })
    this.#syncCollectorMode()
    for (const collector of collectors) collector.start()
    visit()
    services.notificationInbox?.start()
    services.kakao?.start()
    if (userId !== undefined) void settingsSync.start(userId)
    // Each of these tells its own failures; the next start or tick tries again.
    this.#lookAround(claimed, checkLogins).catch(() => {})
  }

  async #lookAround(claimed: Promise<unknown>, checkLogins: boolean) {
    const { lease, stores, services, loginContinue } = this.deps
    const term = this.#term
    const own = (await stores.listStoresWithAccounts()).filter(isOurs)
    await claimed
    // These are not the stores of whoever has signed in since.
    if (term !== this.#term) return
    if (lease.automationOwner()) await services.resumeProducts?.(own)
    if (checkLogins && term === this.#term) await loginContinue.check('startup')
  }

  #syncCollectorMode() {
    if (!this.signedIn()) return
    const automatic = this.deps.lease.automationOwner()
    for (const collector of this.deps.collectors) collector.setAuto(automatic)
  }
}
