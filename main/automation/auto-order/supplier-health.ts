import { HOUR } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'
import { Rests } from '../rests'

/** So many failures in a row that say nothing about their orders: the supplier is down, and no order is tried any more. */
const DOWN = 2
/** After so many such runs it rests no longer than after the ones before: each regular collection may try. */
const LONGEST_REST = 3
const SUPPLIER = 'supplier'

/** Whether the supplier takes orders at all. While it takes none, a failure says nothing about its order. */
export class SupplierHealth {
  readonly #rests: Rests
  /** Failures in a row, in this run. */
  #failures = 0
  /** In how many runs in a row it was down. */
  #runsDown = 0
  #answeredAt = Number.NEGATIVE_INFINITY

  constructor(private readonly clock: Pick<Clock, 'now'>) {
    this.#rests = new Rests(clock)
  }

  /** A run begins. */
  begin() {
    this.#failures = 0
  }

  answered() {
    this.#failures = 0
    this.#runsDown = 0
    this.#answeredAt = this.clock.now()
  }

  failed() {
    this.#failures++
  }

  /** Call it after each order. Returns whether no other may be tried in this run. */
  restIfDown(): boolean {
    if (this.#failures < DOWN) return false
    this.#rests.begin(SUPPLIER, Math.min(++this.#runsDown, LONGEST_REST))
    return true
  }

  get isResting(): boolean {
    return this.#rests.has(SUPPLIER)
  }

  get runsDown(): number {
    return this.#runsDown
  }

  hasAnsweredSince(at: number): boolean {
    return this.#answeredAt > at
  }

  /** It has answered within the last hour. */
  get isWell(): boolean {
    return this.hasAnsweredSince(this.clock.now() - HOUR)
  }
}
