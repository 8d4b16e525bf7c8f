import { HOUR } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'
import { Outage } from '../../market/outage'
import { Rests } from '../rests'

/** After so many such runs it rests no longer than after the ones before: each regular collection may try. */
const LONGEST_REST = 3
const SUPPLIER = 'supplier'

/** Whether the supplier takes orders at all. While it takes none, a failure says nothing about its order. */
export class SupplierHealth {
  readonly #rests: Rests
  /** In this run. */
  #outage = new Outage()
  /** In how many runs in a row it was down. */
  #runsDown = 0
  #answeredAt = Number.NEGATIVE_INFINITY

  constructor(private readonly clock: Pick<Clock, 'now'>) {
    this.#rests = new Rests(clock)
  }

  /** A run begins. */
  begin() {
    this.#outage = new Outage()
  }

  answered() {
    this.#outage.seen(false)
    this.#runsDown = 0
    this.#answeredAt = this.clock.now()
  }

  failed() {
    this.#outage.seen(true)
  }

  /** Call it after each order. Returns whether no other may be tried in this run. */
  restIfDown(): boolean {
    if (!this.#outage.isOn) return false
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
