import type { Store } from '../../../shared/stores/store-record'
import { isOurs } from '../../../shared/stores/stores'
import { reportStray } from '../../base/errors'
import type { AutomationLeaseManager } from '../../market/automation-lease'
import type { MarketGovernor } from '../../market/traffic/market-governor'

/**
 * What a room does while somebody is signed in. It joins with `life.add` and leaves out the methods it does not need.
 * None of them may wait for the backend; failures are the room's own to log.
 */
interface SignedInMember {
  /** After a sign-in, and again when a session was renewed: what runs already goes on. */
  start?(userId: string | undefined): void
  stop?(): void
  /**
   * Whether this computer does the automatic work. Called before the start and after each answer of the lease. `forNow`:
   * it may still be the one that does, but the backend can't confirm that.
   */
  automatic?(on: boolean, forNow: boolean): void
  /**
   * Goes on with what the last run left unfinished. Called after `start`, once it is known that this computer does the
   * automatic work. The next member waits until it has resolved.
   */
  resume?(stores: readonly Store[]): Promise<unknown>
  /**
   * The computer that does the automatic work has slept. There may be no network yet, so only give timers that came due
   * meanwhile a new time.
   */
  slept?(): void
  /** The network is back after sleep or a locked screen. */
  awake?(): void
  /** The person asks for everything new ("지금 수집" in the tray). */
  refresh?(): void
}

interface SignedInDeps {
  /** An installed copy may take the automatic work over from another computer. */
  installed: boolean
  governor: Pick<MarketGovernor, 'detached'>
  /** Opens this account's own files. Whatever starts here works with them, and the last seller's logins don't count. */
  openFiles: (userId: string | undefined) => void
  lease: Pick<
    AutomationLeaseManager,
    'start' | 'stop' | 'claim' | 'snapshot' | 'standing' | 'waitForOwner' | 'onChanged'
  >
  listStores: () => Promise<readonly Store[]>
  /** Asks the marketplaces whether the automatic work can move to this computer. */
  reachesStores: () => Promise<boolean>
  /** Logs marketplace accounts in again that have lost their login. */
  checkLogins: () => Promise<void>
}

/** Starts and stops all that works for whoever is signed in. The members themselves live as long as the process. */
export class SignedInLife {
  readonly #members: SignedInMember[] = []
  /** From a sign-in to the sign-out. */
  #term: object | undefined
  #automatic = false

  constructor(private readonly deps: SignedInDeps) {
    deps.lease.onChanged(() => this.#syncAutomatic())
  }

  /** The members are called in the order in which they were added. */
  readonly add = (...members: SignedInMember[]) => void this.#members.push(...members)

  readonly signedIn = (): boolean => this.#term !== undefined

  /**
   * `checkLogins`: a person is there. What starts here outlives the request that signs them in, so it must not keep the
   * priority of a user's action.
   */
  readonly start = (userId: string | undefined, checkLogins: boolean) =>
    this.deps.governor.detached(() => this.#start(userId, checkLogins))

  /** Resolves when the lease has been given back, or could not be. */
  readonly stop = (): Promise<void> => {
    const released = this.deps.lease.stop()
    this.#term = undefined
    this.#each((member) => member.stop?.())
    return released
  }

  readonly slept = () => {
    // As it was before the sleep: by now the lease's confirmation has run out.
    if (this.signedIn() && this.#automatic) this.#each((member) => member.slept?.())
  }

  readonly awake = () => {
    if (this.signedIn()) this.#each((member) => member.awake?.())
  }

  readonly refresh = () => {
    if (this.signedIn()) this.#each((member) => member.refresh?.())
  }

  #start(userId: string | undefined, checkLogins: boolean) {
    const { lease } = this.deps
    this.#term ??= {}
    this.deps.openFiles(userId)
    const asked = lease.start({ claim: false })
    this.#syncAutomatic()
    this.#each((member) => member.start?.(userId))
    // Each of these logs its own failures; the next start or the next check tries again.
    this.#resume(asked, checkLogins).catch(() => {})
  }

  async #resume(asked: Promise<unknown>, checkLogins: boolean) {
    const { installed, lease } = this.deps
    const term = this.#term
    const stores = (await this.deps.listStores()).filter(isOurs)
    await asked
    if (checkLogins && installed && term === this.#term && !lease.snapshot().isOwner) {
      // Without a login here nobody would collect the orders any more.
      if ((await this.deps.reachesStores()) && term === this.#term) await lease.claim()
    }
    // It may take a moment longer to learn what the seller has switched off.
    if (lease.snapshot().isOwner) await lease.waitForOwner()
    for (const member of this.#members) {
      // These are not the stores of whoever has signed in since.
      if (term !== this.#term) return
      if (lease.standing() === 'owner') await member.resume?.(stores)
    }
    if (checkLogins && term === this.#term) await this.deps.checkLogins()
  }

  #syncAutomatic() {
    if (!this.signedIn()) return
    const standing = this.deps.lease.standing()
    this.#automatic = standing === 'owner'
    this.#each((member) => member.automatic?.(this.#automatic, standing === 'unconfirmed'))
  }

  /** A member that throws must not keep the others from starting or stopping. */
  #each(call: (member: SignedInMember) => void) {
    for (const member of this.#members) {
      try {
        call(member)
      } catch (error) {
        reportStray(error)
      }
    }
  }
}
