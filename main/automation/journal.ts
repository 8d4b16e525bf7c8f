import { createHash } from 'node:crypto'
import { isRecord } from '../../shared/base/checks'
import type { ArgumentCheck } from '../../shared/bridge-contract/define'
import type { Clock } from '../base/clock'
import { GrowingList } from '../base/growing-list'

interface JournalOptions<Row> {
  file: string
  clock: Pick<Clock, 'now'>
  keyOf: (row: Row) => string
  /**
   * All fields of a row. No others are kept. A new one has to be optional: the rows that sellers have lack it, and each
   * would stop its order.
   */
  fields: { [Field in keyof Row]-?: ArgumentCheck<Row[Field]> }
  /** Completes what is understood of a row of another version, so that it stops the automation for its order. */
  standIn: (known: Partial<Row>) => Partial<Row>
  /**
   * What a row means that a run has left. Returns the row itself when that has not changed, and undefined when nothing
   * was sent for it.
   */
  repair: (row: Row) => Row | undefined
  /** Whether the row is no longer needed. */
  isOver?: (row: Row, now: number) => boolean
  /** Whether the row will hardly ever change again. Needed where rows are kept for ever. */
  rests?: (row: Row, now: number) => boolean
  /** The message of the error when the file cannot be read. */
  unreadable: string
}

/**
 * What an automation has begun, and how it ended. A row is on the disk before anything is sent, which keeps us from
 * doing it twice. So a file that cannot be read is left as it is, and the automation does not start.
 */
export class Journal<Row extends object> {
  readonly #file: GrowingList<Readonly<Row>>
  #rows: ReadonlyMap<string, Readonly<Row>>
  /** Its changes are written when they are complete. */
  #isGathering = false
  #shown: string | undefined
  /** What was written or forgotten since then. */
  readonly #changed: Readonly<Row>[] = []

  constructor(private readonly options: JournalOptions<Row>) {
    const { file, clock, keyOf, fields, standIn, isOver, rests, unreadable } = options
    this.#file = new GrowingList({
      file,
      keyOf,
      rests: (row) => rests?.(row, clock.now()) === true,
      rowIn: (json) => rowIn<Row>(json, fields),
      standIn: (json) => rowIn<Row>(standIn(knownIn<Row>(json, fields)), fields),
      check(saved) {
        const now = clock.now()
        const rows = saved.filter((row) => !isOver?.(row, now))
        if (new Set(rows.map(keyOf)).size < rows.length) throw new Error('two rows for the same')
        return rows
      },
    })
    const reading = this.#file.read()
    if (reading.state !== 'read' && reading.state !== 'absent') {
      throw new Error(unreadable, { cause: reading.error })
    }
    const rows = reading.state === 'read' ? reading.content : []
    this.#rows = new Map(rows.map((row) => [keyOf(row), row]))
  }

  /**
   * Call it when nothing is under way. What is still open then was left by a run that could not write down its end: the
   * application was killed, or the disk was full. Returns those rows.
   */
  recover(): Readonly<Row>[] {
    const { keyOf, repair } = this.options
    // Made when there is something to repair: this runs every few minutes, and the rows are those of years.
    let left: Map<string, Readonly<Row>> | undefined
    const ended: Readonly<Row>[] = []
    for (const [key, row] of this.#rows) {
      const repaired = repair(row)
      if (repaired === row) continue
      this.#changed.push(row)
      left ??= new Map(this.#rows)
      left.delete(key)
      if (repaired === undefined) continue
      left.set(keyOf(repaired), repaired)
      ended.push(repaired)
    }
    try {
      if (left !== undefined) this.#save(left)
      return ended
    } catch {
      // The log hears of it, and the next run tries again.
      return []
    }
  }

  /** The row that was written last stands at the end. */
  list(): Readonly<Row>[] {
    return [...this.#rows.values()]
  }

  get(key: string): Readonly<Row> | undefined {
    return this.#rows.get(key)
  }

  /**
   * Calls `publish` with the rows that have changed since the last time, or without any when what else the marks of lines
   * depend on is another.
   */
  show(publish: (changed?: readonly Readonly<Row>[]) => void, otherwise = '') {
    const changed = this.#changed.splice(0)
    if (otherwise !== this.#shown) publish()
    else if (changed.length > 0) publish(changed)
    this.#shown = otherwise
  }

  /** Returns when the rows are on the disk. When it throws, nothing has changed. */
  write(...rows: Readonly<Row>[]) {
    const { clock, keyOf, isOver } = this.options
    const now = clock.now()
    // Not through a list: there may be a hundred thousand of them.
    const next = new Map(this.#rows)
    for (const [key, row] of isOver ? next : []) {
      if (!isOver?.(row, now)) continue
      next.delete(key)
      this.#changed.push(row)
    }
    for (const row of rows) {
      next.delete(keyOf(row))
      next.set(keyOf(row), row)
    }
    this.#changed.push(...rows)
    this.#save(next)
  }

  /** Writes the change on top of what the journal holds now, and returns the row as it is then. */
  change(row: Readonly<Row>, change: Partial<Row>): Readonly<Row> {
    const next = { ...(this.get(this.options.keyOf(row)) ?? row), ...change }
    this.write(next)
    return next
  }

  /** Forgets what was certainly not sent after all. */
  remove(...rows: Readonly<Row>[]) {
    const keys = new Set(rows.map(this.options.keyOf))
    this.#changed.push(...rows)
    this.#save(new Map([...this.#rows].filter(([key]) => !keys.has(key))))
  }

  /**
   * Writes everything that this work changes at once: each time takes several milliseconds, in which nobody gets an answer.
   * Nothing may be sent meanwhile. When it throws, nothing has changed.
   */
  together(work: () => void) {
    const before = this.#rows
    this.#isGathering = true
    try {
      work()
      this.#isGathering = false
      if (this.#rows !== before) this.#save(this.#rows)
    } catch (error) {
      this.#isGathering = false
      this.#rows = before
      throw error
    }
  }

  #save(rows: ReadonlyMap<string, Readonly<Row>>) {
    if (!this.#isGathering) this.#file.write([...rows.values()])
    this.#rows = rows
  }
}

/** The fields that are as they should be. */
function knownIn<Row>(value: unknown, fields: JournalOptions<Row & object>['fields']): Partial<Row> {
  if (!isRecord(value)) throw new Error('not a record')
  const known = Object.entries<ArgumentCheck<unknown>>(fields).filter(([field, check]) => check(value[field]))
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- every field was checked above
  return Object.fromEntries(known.map(([field]) => [field, value[field]])) as Partial<Row>
}

function rowIn<Row>(value: unknown, fields: JournalOptions<Row & object>['fields']): Row {
  if (!isRecord(value)) throw new Error('not a record')
  const checks = Object.entries<ArgumentCheck<unknown>>(fields)
  const wrong = checks.find(([field, check]) => !check(value[field]))
  if (wrong !== undefined) throw new Error(`${wrong[0]} is not valid`)
  const known = checks.filter(([field]) => value[field] !== undefined)
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- every field was checked above
  return Object.fromEntries(known.map(([field]) => [field, value[field]])) as Row
}

/** Names a store in the log without its id. */
export const storeHash = (storeId: string): string =>
  `storeHash:${createHash('sha256').update(storeId).digest('hex').slice(0, 12)}`
