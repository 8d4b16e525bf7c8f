import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import type { MarketArea } from '../../../shared/market/marketplace'
import { MINUTE, SECOND } from '../../../shared/base/time'
import { CallContext } from '../../base/call-context'
import type { Clock } from '../../base/clock'
import { between } from './jitter'
import { type LaneLease, type LaneNeeds, type LanePriority, MarketLane, lockKey } from './lane'
import { MarketAccess } from './market-access'
import {
  LANE_WAIT_LIMIT_MS,
  MARKET_PACE,
  type PaceLimit,
  PRODUCT_UNIT_PAUSE_MS,
  type DelayWindow,
} from './market-limits'
import { RequestPace } from './request-pace'

export { type LaneNeeds, type LanePriority, MarketLaneTimeoutError } from './lane'
export { LoggedOutError, MarketCooldownError, cooldownMessage } from './market-cooldown'

interface GovernorDeps {
  clock: Clock
  random: () => number
  log: (entry: DiagLogInput) => void
}

interface GovernorOptions {
  /** Where pauses and logged-out accounts are saved. Set it before any work on a marketplace. */
  file?: string
  pace?: Partial<Record<MarketArea, PaceLimit>>
  unitPause?: DelayWindow
}

export interface RunOptions {
  /** The account lock that the work takes. Without it the governor assumes that the job may take any lock. */
  needs?: LaneNeeds
  maxWaitMs?: number
  user?: boolean
}

/** The job that the current call is part of. */
interface LaneContext {
  leases: ReadonlyMap<MarketArea, LaneLease>
  priority?: LanePriority
  user?: boolean
}

const OUTSIDE: LaneContext = { leases: new Map() }

/**
 * All requests to the marketplaces go through here. Each marketplace has a lane, which serves one job at a time, the
 * most urgent first unless another has waited for long, and a pace for its requests:
 *
 *     if (governor.skipLoggedOut('toss', slotId, '주문 수집')) throw new LoggedOutError('toss')
 *     await governor.run('toss', 'order', '주문 수집', async () => {
 *       await governor.pace('toss')
 *       await session.fetch(url)
 *     }, { needs: { kind: 'toss-orders', slot: slotId } })
 *
 * Everything that the work starts shares its lane. Take the account's lock inside the lane, never around it. Work in a
 * seller center goes through `CenterWork`, which does all this.
 */
export class MarketGovernor extends MarketAccess {
  readonly #context = new CallContext<LaneContext>()
  readonly #lanes: Record<MarketArea, MarketLane>
  readonly #paces: Record<MarketArea, RequestPace>
  #limits = MARKET_PACE
  #unitPause = PRODUCT_UNIT_PAUSE_MS
  #seq = 0

  /** That of all work on the marketplaces. */
  get clock(): Clock {
    return this.deps.clock
  }

  constructor(protected override readonly deps: GovernorDeps) {
    super(deps)
    const each = <Part>(make: (market: MarketArea) => Part): Record<MarketArea, Part> => ({
      smartstore: make('smartstore'),
      toss: make('toss'),
      st11: make('st11'),
    })
    this.#lanes = each((market) => new MarketLane(market, deps))
    this.#paces = each((market) => new RequestPace({ ...deps, limit: () => this.#limits[market] }))
  }

  configure({ file, pace, unitPause }: GovernorOptions) {
    if (pace) this.#limits = { ...this.#limits, ...pace }
    if (unitPause) this.#unitPause = unitPause
    if (file !== undefined) this.useFile(file)
  }

  /** Whether work on any marketplace is under way or waits for its turn. */
  readonly isBusy = (): boolean => Object.values(this.#lanes).some((lane) => lane.isBusy)

  /** The priority of the outermost job that the caller is part of. */
  currentPriority(): LanePriority | undefined {
    return this.#current.priority
  }

  /** Sets the priority of all jobs that the work starts, without taking a lane. */
  withPriority<Result>(
    priority: LanePriority,
    work: () => Result,
    { user = this.#current.user }: { user?: boolean } = {},
  ): Result {
    return this.#context.run({ ...this.#current, priority, user }, work)
  }

  /** Marks work as requested by a person: it goes before automatic work of the same priority. */
  asUser<Result>(work: () => Result): Result {
    return this.#context.run({ ...this.#current, user: true }, work)
  }

  /** Runs work that outlives the caller, so it must inherit neither the caller's lane nor its priority. */
  detached<Result>(work: () => Result): Result {
    return this.#context.leave(work)
  }

  /** Rejects with a `MarketLaneTimeoutError` when the lane does not come free in time; the work then never runs. */
  async run<Result>(
    market: MarketArea,
    priority: LanePriority,
    label: string,
    work: () => Promise<Result>,
    { needs, maxWaitMs = LANE_WAIT_LIMIT_MS, user }: RunOptions = {},
  ): Promise<Result> {
    const outer = this.#current
    const held = outer.leases.get(market)
    // If it isn't active, the job has ended or is letting others go first, so its lane can't be shared.
    if (held?.active) return holding(held, needs, work)

    const lease: LaneLease = {
      priority,
      label,
      user: user ?? outer.user ?? false,
      seq: ++this.#seq,
      active: false,
      locks: [],
    }
    const lane = this.#lanes[market]
    await lane.take(lease, maxWaitMs, needs)
    try {
      const inner = {
        leases: new Map(outer.leases).set(market, lease),
        priority: outer.priority ?? priority,
        user: lease.user,
      }
      return await this.#context.run(inner, () => holding(lease, needs, work))
    } finally {
      lane.release(lease)
    }
  }

  /**
   * Call it between two units of long product work. Automatic work pauses here, and more urgent jobs get the lane
   * first.
   */
  async yieldUnit() {
    const { leases, ...outer } = this.#current
    const held = [...leases].filter(([, lease]) => lease.active)
    const { priority = 'product', user } = held[0]?.[1] ?? outer
    if (!user && (priority === 'product' || priority === 'maintenance')) {
      await this.deps.clock.sleep(between(this.#unitPause, this.deps.random))
    }
    await this.giveWay()
  }

  /** Whether a more urgent job waits for the caller. It may need the caller's account, so it can't just go first. */
  isWanted(): boolean {
    return [...this.#current.leases].some(([market, lease]) => this.#lanes[market].isWanted(lease))
  }

  /** Lets more urgent jobs go first, and waits for nothing else. Work that may take long calls it before each request. */
  giveWay(): Promise<void> {
    return this.#giveWay(this.#current)
  }

  async #giveWay({ leases }: LaneContext) {
    for (const [market, lease] of leases) {
      await this.#lanes[market].yield(lease, LANE_WAIT_LIMIT_MS)
    }
  }

  /** Waits for something else than the marketplace, such as a picture of the supplier, while more urgent jobs go first. */
  async givingWay<Result>(work: Promise<Result>): Promise<Result> {
    const job = this.#current
    let turn = Promise.resolve()
    const stop = this.deps.clock.every(SECOND, () => {
      turn = turn.then(() => this.#giveWay(job))
      // It is thrown at the end.
      turn.catch(() => {})
    })
    try {
      return await work
    } finally {
      stop()
      await turn
    }
  }

  /**
   * Resolves when the next request to the marketplace may be sent. Rejects with a `MarketCooldownError` during a pause.
   * Only a login window that a person has opened may ignore the pause.
   */
  async pace(market: MarketArea, { ignoreCooldown = false }: { ignoreCooldown?: boolean } = {}) {
    if (!ignoreCooldown) this.assertOpen(market)
    await this.#paces[market].turn()
    if (!ignoreCooldown) this.assertOpen(market)
  }

  /**
   * Call it when a script in a page has ended, so that the next request keeps its distance from the script's last one.
   */
  markSent(market: MarketArea) {
    this.#paces[market].markSent()
  }

  /** The gap between the requests of one page. It is long enough to keep a single page within the limit per minute. */
  inPageGapMs(market: MarketArea): number {
    const { gapMs, perMinute } = this.#limits[market]
    const floor = Math.max(gapMs[0], Math.ceil(MINUTE / perMinute))
    return Math.round(between([floor, floor + gapMs[1] - gapMs[0]], this.deps.random))
  }

  get #current(): LaneContext {
    return this.#context.get() ?? OUTSIDE
  }
}

/** Records the lock that the work holds, so that the lane isn't given to a job that needs the same one. */
async function holding<Result>(
  lease: LaneLease,
  needs: LaneNeeds | undefined,
  work: () => Promise<Result>,
): Promise<Result> {
  if (needs === undefined) return work()
  const key = lockKey(needs)
  lease.locks.push(key)
  try {
    return await work()
  } finally {
    lease.locks.splice(lease.locks.indexOf(key), 1)
  }
}
