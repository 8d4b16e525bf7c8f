import { statSync } from 'node:fs'
import { isIntegerBetween, isRecord } from '../../../../shared/base/checks'
import { DAY, koreanDay, MINUTE } from '../../../../shared/base/time'
import type { Clock } from '../../../base/clock'
import { moveAside, readState, stateFileOf, writeState } from '../../../base/state-file'

/*
 * Marketplaces block accounts that register too much. What was registered and when a store has to rest is kept in small
 * files, one for each store. Nobody can mend them by hand, so one that is damaged counts as if its limit had been reached
 * when it was last changed, and no longer.
 */

interface FilesDeps {
  clock: Pick<Clock, 'now'>
  folder: string
}

interface StoreFilesDeps<Value> extends FilesDeps {
  parse: (json: unknown) => Value
  /** The most that a file can have held that was last changed then. */
  worst: (changedAt: number) => Value
  content: (value: Value) => unknown
}

class StoreFiles<Value> {
  /** Counts also when it could not be written. */
  readonly #values = new Map<string, Value>()

  constructor(private readonly deps: StoreFilesDeps<Value>) {}

  get(storeId: string): Value | undefined {
    const known = this.#values.get(storeId)
    if (known !== undefined) return known
    const { clock, folder, parse, worst } = this.deps
    const file = stateFileOf(folder, storeId)
    const reading = readState(file, parse)
    if (reading.state === 'absent') return undefined
    // It is read again the next time.
    if (reading.state === 'unreadable') return worst(clock.now())
    if (reading.state === 'read') this.#values.set(storeId, reading.content)
    else {
      const { mtimeMs } = statSync(file)
      moveAside(file, clock.now())
      this.set(storeId, worst(mtimeMs))
    }
    return this.#values.get(storeId)
  }

  set(storeId: string, value: Value) {
    this.#values.set(storeId, value)
    try {
      const { folder, content } = this.deps
      writeState(stateFileOf(folder, storeId), content(value), { flush: true })
    } catch {
      // The log hears of it.
    }
  }
}

/** How many products each store has got within the last 24 hours, of those that its marketplace allows. */
export class DailyCounts {
  readonly #times: StoreFiles<number[]>

  constructor(private readonly deps: FilesDeps & { limit: number }) {
    this.#times = new StoreFiles({
      ...deps,
      parse: (json) => timesIn(json, deps.clock.now()),
      worst: (changedAt) => Array.from({ length: deps.limit }, () => changedAt),
      content: (times) => ({ times }),
    })
  }

  count(storeId: string): number {
    return this.#recent(storeId).length
  }

  left(storeId: string): number {
    return Math.max(0, this.deps.limit - this.count(storeId))
  }

  /** Call it for whatever the marketplace may have registered, seen or not. Returns the new count. */
  record(storeId: string, added = 1): number {
    const now = this.deps.clock.now()
    const times = [...this.#recent(storeId), ...Array.from({ length: added }, () => now)]
    this.#times.set(storeId, times)
    return times.length
  }

  #recent(storeId: string): number[] {
    const now = this.deps.clock.now()
    // Those from the future were written while the clock was wrong.
    return (this.#times.get(storeId) ?? []).filter((time) => time > now - DAY && time <= now)
  }
}

function timesIn(json: unknown, now: number): number[] {
  if (!isRecord(json)) throw new Error('no record')
  const { times, date, count } = json
  if (Array.isArray(times)) return times.filter((time) => typeof time === 'number')
  // A file without times has the number of one day.
  if (date !== koreanDay(now) || !isIntegerBetween(count, 1, 10_000)) return []
  return Array.from({ length: count }, () => now)
}

interface RestsDeps extends FilesDeps {
  /** How long a rest lasts, or the longest one. */
  lasts?: number
  /** The files name the time: `{ "until": … }`. */
  named?: true
}

/** Which stores are left alone for a while, on the marketplace's wish or because something has to be mended first. */
export class StoreRests {
  readonly #lasts: number
  readonly #ends: StoreFiles<number>

  constructor(private readonly deps: RestsDeps) {
    const { lasts = 30 * MINUTE, named } = deps
    this.#lasts = lasts
    this.#ends = new StoreFiles({
      ...deps,
      parse: endIn,
      worst: (changedAt) => changedAt + lasts,
      content: (until) => (named ? { until } : until),
    })
  }

  /** Returns when it ends. */
  begin(storeId: string, until = this.deps.clock.now() + this.#lasts): number {
    this.#ends.set(storeId, until)
    return until
  }

  isOn(storeId: string): boolean {
    const left = (this.#ends.get(storeId) ?? 0) - this.deps.clock.now()
    // It began while the clock was wrong when it lasts longer than any.
    return left > 0 && left <= this.#lasts
  }
}

function endIn(json: unknown): number {
  const until = isRecord(json) ? json.until : json
  if (typeof until !== 'number') throw new Error('no time')
  return until
}
