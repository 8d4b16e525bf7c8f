import { SECOND } from '../../shared/base/time'
import type { Clock } from '../base/clock'
import type { Unsubscribe } from '../base/events'
import { CollectionSchedule } from './traffic/collection-schedule'
import type { LanePriority, MarketGovernor } from './traffic/market-governor'

/** What the seller does is often followed by the next step, which must not wait for the store's collection. */
const LATER_MS = 30 * SECOND

export interface RunState {
  running: boolean
  /** The run reads all stores, and not only one whose orders have changed. */
  full: boolean
  /** This computer collects only when a person asks for it. */
  manualOnly: boolean
  nextRunAt: number | undefined
  /** When the stores that failed are read again. */
  retryAt: number | undefined
}

interface CollectionRunsDeps {
  clock: Clock
  governor: Pick<MarketGovernor, 'detached' | 'withPriority'>
  priority: LanePriority
  /** Between two automatic runs over all stores. */
  intervalMs: number
  /** Until the first automatic run. */
  startDelay: () => number
  /**
   * Reads these stores, or all. Returns false when not even the list of stores could be read. Ends soon after the signal
   * was aborted, and changes nothing then.
   */
  collect: (asked: ReadonlySet<string> | undefined, signal: AbortSignal) => Promise<boolean>
  /** The stores whose last reading failed for a reason that may go away by itself. */
  failedStores: () => readonly string[]
  show: (state: RunState) => void
}

/**
 * Decides when a collector runs: by itself on the computer that does the automatic work, and on any computer on request.
 * There is one run at a time. Requests during a run are served by one more pass after it.
 */
export class CollectionRuns {
  readonly #schedule: CollectionSchedule
  /** From `start` to `stop`. */
  #life: AbortController | undefined
  #run: Promise<void> | undefined
  #isFull = false
  #askedForAll = false
  readonly #askedStores = new Set<string>()
  /** The stores whose collection waits until the seller has paused, with what cancels it. */
  readonly #later = new Map<string, Unsubscribe>()
  /** What was asked for while the list of stores could not be read: these stores, or all. */
  #missed: ReadonlySet<string> | 'all' = new Set()
  /** The computer has slept during the run, so what was read before is old. */
  #hasSlept = false
  #cancelTimer: Unsubscribe = () => {}

  constructor(private readonly deps: CollectionRunsDeps) {
    this.#schedule = new CollectionSchedule(deps.intervalMs)
  }

  /** Aborted by `stop`. Undefined while nothing runs. */
  get signal(): AbortSignal | undefined {
    return this.#life?.signal
  }

  get running(): boolean {
    return this.#run !== undefined
  }

  start() {
    if (this.#life) return
    this.#life = new AbortController()
    if (this.#schedule.automatic) this.#planAll(this.deps.startDelay())
    else this.#show()
  }

  stop() {
    this.#life?.abort()
    this.#life = undefined
    this.#run = undefined
    this.#askedForAll = false
    this.#askedStores.clear()
    for (const storeId of this.#later.keys()) this.#dropLater(storeId)
    this.#missed = new Set()
    this.#hasSlept = false
    this.#cancelTimer()
    this.#schedule.reset()
  }

  /**
   * Sets whether this computer collects by itself. A run that is under way continues. `forNow`: only the confirmation is
   * missing that it still does the automatic work. Once that has come it goes on with its plan.
   */
  setAuto(auto: boolean, forNow = false) {
    if (!this.#schedule.setAutomatic(auto, forNow) || !this.#life) return
    const { clock, startDelay, intervalMs } = this.deps
    const { at, retryAt } = this.#schedule.plan
    if (!auto) {
      this.#cancelTimer()
      this.#show()
    } else if (at === undefined) this.#planAll(startDelay())
    else if (!this.#run) {
      // It is further away than ever when the clock was set back.
      this.#arm(Math.min(at - clock.now(), intervalMs))
      this.#show({ nextRunAt: at, retryAt })
    }
  }

  /** Call it when the store's reading begins during a run: whoever has asked for it before needs no other. */
  begun(storeId: string) {
    this.#askedStores.delete(storeId)
    this.#dropLater(storeId)
  }

  /** Reads the store once the seller has changed nothing there for a while. What was changed shows already. */
  refreshLater(storeId: string) {
    this.#dropLater(storeId)
    if (!this.#life) return
    const cancel = this.deps.clock.after(LATER_MS, () => void this.refresh(storeId))
    this.#later.set(storeId, cancel)
  }

  #dropLater(storeId: string) {
    this.#later.get(storeId)?.()
    this.#later.delete(storeId)
  }

  /** Resolves when the stores have been read, or all when none is named. */
  async refresh(...storeIds: readonly string[]): Promise<void> {
    if (!this.#life) return
    if (storeIds.length === 0) this.#askedForAll = true
    for (const storeId of storeIds) this.#askedStores.add(storeId)
    this.#begin()
    await this.#run
  }

  /** Runs after a delay: right after waking the network isn't ready, and other computers wake at the same time. */
  refreshAfterWake(delayMs: number) {
    if (!this.#life || !this.#schedule.automatic) return
    this.#hasSlept = this.running
    this.#planAll(delayMs)
  }

  #begin() {
    const { signal } = this
    if (signal === undefined) return
    const { governor, priority } = this.deps
    // The run outlives this call, so it must not inherit the caller's lane or priority.
    this.#run ??= governor.detached(() =>
      governor.withPriority(priority, () => this.#collect(signal), { user: false }),
    )
  }

  async #collect(signal: AbortSignal) {
    const { clock, collect, failedStores } = this.deps
    let othersOnly = true
    for (;;) {
      const all = this.#askedForAll
      const asked = all ? undefined : new Set(this.#askedStores)
      this.#askedForAll = false
      this.#askedStores.clear()
      if (all) this.#hasSlept = false
      this.#cancelTimer()
      const began = clock.now()
      this.#show({ running: true, full: all })
      const listed = await collect(asked, signal)
      if (signal.aborted) return
      if (!listed) this.#miss(asked)
      else if (all || this.#schedule.automatic) this.#missed = new Set()
      // The list can be read again.
      else this.#askForMissed()
      const full = all && !this.#hasSlept
      if (!listed || !asked || failedStores().some((storeId) => asked.has(storeId))) othersOnly = false
      if (!this.#askedForAll && this.#askedStores.size === 0) {
        this.#run = undefined
        this.#plan({ full, began, listFailed: !listed, failedStores: failedStores().length, othersOnly })
        return
      }
      // Otherwise the next pass would find all stores due again.
      if (full && listed) this.#schedule.planFull(this.#schedule.afterFull(clock.now(), began))
    }
  }

  #miss(asked: ReadonlySet<string> | undefined) {
    this.#missed = asked && this.#missed !== 'all' ? new Set([...this.#missed, ...asked]) : 'all'
  }

  #askForMissed() {
    if (this.#missed === 'all') this.#askedForAll = true
    else for (const storeId of this.#missed) this.#askedStores.add(storeId)
    this.#missed = new Set()
  }

  #plan(outcome: Parameters<CollectionSchedule['finish']>[1]) {
    const now = this.deps.clock.now()
    const { at, retryAt } = this.#schedule.finish(now, outcome)
    if (at !== undefined) this.#arm(at - now)
    this.#show({ nextRunAt: at, retryAt })
  }

  #ring() {
    if (!this.#schedule.automatic) {
      this.#askForMissed()
      this.#begin()
      return
    }
    const failed = this.deps.failedStores()
    if (this.#schedule.fullDue(this.deps.clock.now())) void this.refresh()
    else if (failed.length > 0) void this.refresh(...failed)
    else this.#plan({ full: false, listFailed: false, failedStores: 0 })
  }

  /** Plans a run over all stores. During a run, the end of that run sets the timer. */
  #planAll(delayMs: number) {
    const at = this.deps.clock.now() + delayMs
    this.#schedule.planFull(at)
    if (!this.#run) this.#arm(delayMs)
    this.#show({ nextRunAt: this.#run ? undefined : at })
  }

  #arm(delayMs: number) {
    this.#cancelTimer()
    this.#cancelTimer = this.deps.clock.after(Math.max(0, delayMs), () => this.#ring())
  }

  #show({ running = this.running, full = this.#isFull, nextRunAt, retryAt }: Partial<RunState> = {}) {
    this.#isFull = full
    this.deps.show({
      running,
      full: running && full,
      manualOnly: !this.#schedule.automatic,
      nextRunAt,
      retryAt,
    })
  }
}
