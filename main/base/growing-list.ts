import { dirname, join, parse as partsOf } from 'node:path'
import { type Reading, readState, writeState } from './state-file'

interface GrowingListOptions<Row> {
  file: string
  /** Throws for what is no such row. */
  rowIn: (json: unknown) => Row
  /**
   * Stands for a row that `rowIn` does not understand, because another version has written it. It has to stop all work on
   * what that row is about, and nothing else. Throws when the row does not say what that is. In the file it stays as it was.
   */
  standIn: (json: unknown) => Row
  /** Throws when the rows can't belong together. Returns those that are still needed. */
  check?: (rows: Row[]) => Row[]
  /** Two rows with the same key are one, of which the newer counts. */
  keyOf: (row: Row) => string
  /** Whether the row will hardly ever change again. */
  rests: (row: Row) => boolean
}

/** So many must have come to rest before the second file is written again. */
const WORTH_MOVING = 1000

/**
 * The file of a list that gathers rows for years, and is on the disk before anything goes on. Rows that rest stand in a
 * second file beside it: otherwise each change would write all of them again, tens of megabytes after two years. Rows are
 * never changed in place, only replaced.
 */
export class GrowingList<Row extends object> {
  readonly #olderFile: string
  /** As they stand in the second file. */
  #older: ReadonlySet<Row> = new Set()
  /** The rows that others stand for. */
  readonly #unread = new WeakMap<Row, unknown>()

  constructor(private readonly options: GrowingListOptions<Row>) {
    const { name, ext } = partsOf(options.file)
    this.#olderFile = join(dirname(options.file), `${name}-older${ext}`)
  }

  /** Both files, the older rows first. It fails when one of them can't be read. */
  read(): Reading<Row[]> {
    const { file, keyOf } = this.options
    const parse = (json: unknown) => this.#parse(json)
    const older = readState(this.#olderFile, parse)
    const newer = readState(file, parse)
    if (older.state === 'absent') return newer
    if (older.state !== 'read') return older
    if (newer.state !== 'read' && newer.state !== 'absent') return newer
    const rows = newer.state === 'read' ? newer.content : []
    const replaced = new Set(rows.map(keyOf))
    const kept = older.content.filter((row) => !replaced.has(keyOf(row)))
    this.#older = new Set(kept)
    return { state: 'read', content: [...kept, ...rows] }
  }

  /** Writes all rows of the list. They are on the disk when it returns. */
  write(rows: readonly Row[]) {
    const recent = rows.filter((row) => !this.#older.has(row))
    const resting = recent.filter(this.options.rests)
    if (resting.length >= WORTH_MOVING) {
      const older = rows.filter((row) => this.#older.has(row))
      // First here: a row that stands in both files is one row.
      this.#writeOlder([...older, ...resting])
      const moved = new Set(resting)
      this.#write(
        this.options.file,
        recent.filter((row) => !moved.has(row)),
      )
      return
    }
    this.#write(this.options.file, recent)
    if (rows.length - recent.length === this.#older.size) return
    try {
      this.#writeOlder(rows.filter((row) => this.#older.has(row)))
    } catch {
      // The log hears of it. A replaced row does not count any more, and the next change tries again.
    }
  }

  #parse(json: unknown): Row[] {
    const { rowIn, standIn, check } = this.options
    if (!Array.isArray(json)) throw new Error('not a list')
    const rows = json.map((saved: unknown) => {
      try {
        return rowIn(saved)
      } catch {
        const row = standIn(saved)
        this.#unread.set(row, saved)
        return row
      }
    })
    return check ? check(rows) : rows
  }

  #writeOlder(rows: readonly Row[]) {
    this.#write(this.#olderFile, rows)
    this.#older = new Set(rows)
  }

  #write(file: string, rows: readonly Row[]) {
    const saved = rows.map((row) => this.#unread.get(row) ?? row)
    writeState(file, saved, { flush: true, flushFolder: true })
  }
}
