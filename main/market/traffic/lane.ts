import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import { type MarketArea, marketplacesByArea } from '../../../shared/market/marketplace'
import { MINUTE, SECOND } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'
import { CodedError } from '../../base/errors'
import { LANE_WAIT_REPORT_MS } from './market-limits'

/** The lower the number, the more urgent the work. */
const RANK = { order: 0, inquiry: 1, product: 2, maintenance: 3 }
export type LanePriority = keyof typeof RANK

/** The account lock that a job takes once it has the lane. Without a slot: all locks of that kind. */
export interface LaneNeeds {
  kind: string
  slot?: string
}

/** One job's claim on a lane. */
export interface LaneLease {
  readonly priority: LanePriority
  readonly label: string
  /** A person is waiting for it. */
  readonly user: boolean
  /** The order among jobs of the same priority. */
  readonly seq: number
  /** Whether it has the lane now. */
  active: boolean
  /** Keys of the account locks that it holds. It keeps them while it lets others use the lane. */
  readonly locks: string[]
}

/**
 * How much earlier a job must have come to go before more urgent ones. Without that two kinds of work that take turns, such
 * as the orders and inquiries of forty stores, would keep all others away until one of them has ended.
 */
const HEAD_START_MS = {
  order: { user: -Infinity, automatic: 0 },
  inquiry: { user: 0, automatic: 15 * SECOND },
  product: { user: 15 * SECOND, automatic: 30 * SECOND },
  maintenance: { user: MINUTE, automatic: 5 * MINUTE },
}

interface Waiter {
  lease: LaneLease
  needs: LaneNeeds | undefined
  since: number
  end(): void
}

export class MarketLaneTimeoutError extends CodedError {
  constructor(
    readonly market: MarketArea,
    label: string,
    holder: string | undefined,
    waitedMs: number,
  ) {
    const running = holder === undefined ? '' : `, 진행 중: ${holder}`
    const minutes = Math.round(waitedMs / MINUTE)
    super(
      'MARKET_LANE_WAIT',
      `${marketplacesByArea[market].name} 작업 차례를 ${minutes}분 기다리다 포기했습니다(${label}${running}). 다음 주기에 다시 합니다.`,
      { cls: 'business' },
    )
  }
}

/** Gives a marketplace to one job at a time. While jobs wait, the lane passes directly from one to the next. */
export class MarketLane {
  readonly #name: string
  #holder: LaneLease | undefined
  /** Who waits: a queue for each urgency, the most urgent first, and in each the first to come. */
  readonly #waiters: Waiter[][] = []
  /** Jobs that have already started and let more urgent ones go first. Each promise ends when its job goes on. */
  readonly #paused = new Map<LaneLease, Promise<void>>()

  constructor(
    private readonly market: MarketArea,
    private readonly deps: { clock: Clock; log: (entry: DiagLogInput) => void },
  ) {
    this.#name = marketplacesByArea[market].name
  }

  /** Whether any job has the lane or waits for it. */
  get isBusy(): boolean {
    return this.#holder !== undefined || this.#waiters.some(({ length }) => length > 0)
  }

  /** Rejects with a `MarketLaneTimeoutError` when the lane isn't free in time. */
  async take(lease: LaneLease, limitMs: number, needs?: LaneNeeds) {
    const turn = this.#wait(lease, limitMs, needs)
    this.#handOver()
    await turn
  }

  /**
   * Lets more urgent jobs go first. Afterwards this job continues before later ones of its own priority. While it has
   * stepped back, its parallel branches wait here, too.
   */
  async yield(lease: LaneLease, limitMs: number) {
    if (!this.#paused.has(lease)) {
      const preempts = (waiter: Waiter) =>
        isMoreUrgent(waiter.lease, lease) && !this.#isBlocked(waiter, lease.locks)
      if (!lease.active || !this.#waiters.flat().some(preempts)) return
      lease.active = false
      this.#holder = undefined
      this.#paused.set(lease, this.#wait(lease, limitMs))
      this.#handOver()
    }
    await this.#paused.get(lease)
  }

  /** Whether a more urgent job waits, be it for the lane or for an account that this one holds. */
  isWanted(lease: LaneLease): boolean {
    return this.#waiters.flat().some((waiter) => isMoreUrgent(waiter.lease, lease))
  }

  release(lease: LaneLease) {
    lease.active = false
    if (this.#holder === lease) {
      this.#holder = undefined
      const next = this.#next()
      const isLessUrgent = next !== undefined && isMoreUrgent(lease, next.lease)
      // Whoever reads one store after another comes again at once, and would wait for an export of minutes each time.
      if (isLessUrgent) this.deps.clock.after(0, () => this.#handOver())
      else this.#handOver()
    } else if (this.#paused.has(lease)) {
      // A parallel branch of this job still waits for the lane. It must not get it, because nobody would release it.
      const left = this.#waiters.flat().find((waiter) => waiter.lease === lease)
      if (left) this.#end(left)
    }
  }

  #wait(lease: LaneLease, limitMs: number, needs?: LaneNeeds): Promise<void> {
    const { clock } = this.deps
    return new Promise((resolve, reject) => {
      const stopReport = clock.after(LANE_WAIT_REPORT_MS, () => {
        const running = this.#holder ? ` (진행 중: ${this.#holder.label})` : ''
        this.#log('warn', `${this.#name} 작업 차례를 1분 넘게 기다리는 중: ${lease.label}${running}`)
      })
      const stopLimit = clock.after(limitMs, () => {
        const error = new MarketLaneTimeoutError(this.market, lease.label, this.#holder?.label, limitMs)
        this.#log('warn', error.message)
        reject(error)
        this.#end(waiter)
      })
      const end = () => {
        stopReport()
        stopLimit()
        resolve()
      }
      const waiter = { lease, needs, since: clock.now(), end }
      const queue = this.#queueOf(lease)
      const ahead = queue.findLastIndex((other) => other.lease.seq < lease.seq)
      queue.splice(ahead + 1, 0, waiter)
    })
  }

  #handOver() {
    if (this.#holder !== undefined) return
    const next = this.#next()
    if (next === undefined) return
    this.#hold(next.lease)
    this.#end(next)
    const waited = this.deps.clock.now() - next.since
    if (waited >= LANE_WAIT_REPORT_MS) {
      const seconds = Math.round(waited / SECOND)
      this.#log('info', `${this.#name} 작업 차례를 ${seconds}초 기다린 뒤 시작: ${next.lease.label}`)
    }
  }

  #next(): Waiter | undefined {
    const locks = [...this.#paused.keys()].flatMap((lease) => lease.locks)
    const firstOfEach = this.#waiters.flatMap(
      (queue) => queue.find((waiter) => !this.#isBlocked(waiter, locks)) ?? [],
    )
    const dueAt = ({ lease: { priority, user }, since }: Waiter) =>
      since + HEAD_START_MS[priority][user ? 'user' : 'automatic']
    // Of two that are due at the same time the more urgent one stays first.
    return firstOfEach.toSorted((one, other) => dueAt(one) - dueAt(other))[0]
  }

  #hold(lease: LaneLease) {
    this.#holder = lease
    lease.active = true
  }

  #end(waiter: Waiter) {
    this.#paused.delete(waiter.lease)
    const queue = this.#queueOf(waiter.lease)
    queue.splice(queue.indexOf(waiter), 1)
    waiter.end()
  }

  #queueOf(lease: LaneLease): Waiter[] {
    return (this.#waiters[urgency(lease)] ??= [])
  }

  /** Whether the job would only take the lane to wait for one of these locks. A paused job already holds its locks. */
  #isBlocked({ lease, needs }: Waiter, locks: readonly string[]) {
    return !this.#paused.has(lease) && conflicts(needs, locks)
  }

  #log(level: 'info' | 'warn', message: string) {
    const cls = level === 'warn' ? 'business' : undefined
    this.deps.log({ level, area: this.market, operation: 'traffic', code: 'MARKET_LANE_WAIT', message, cls })
  }
}

export const lockKey = ({ kind, slot = '*' }: LaneNeeds) => `${kind}:${slot}`

/** Without `needs`, assume that the job may take any lock. */
function conflicts(needs: LaneNeeds | undefined, locks: readonly string[]) {
  if (needs === undefined) return locks.length > 0
  const all = `${needs.kind}:*`
  return locks.some(
    (lock) =>
      lock === lockKey(needs) ||
      lock === all ||
      (needs.slot === undefined && lock.startsWith(`${needs.kind}:`)),
  )
}

const urgency = ({ priority, user }: LaneLease) => RANK[priority] * 2 + (user ? 0 : 1)

const isMoreUrgent = (lease: LaneLease, other: LaneLease) => urgency(lease) < urgency(other)
