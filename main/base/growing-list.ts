import { dirname, join, parse as partsOf } from 'node:path'
import { type Reading, readState, writeState } from './state-file'

interface GrowingListOptions<Row> {
  file: string
  /** Throws when the file does not hold such rows. */
  parse: (json: unknown) => Row[]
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

  constructor(private readonly options: GrowingListOptions<Row>) {
    const { name, ext } = partsOf(options.file)
    this.#olderFile = join(dirname(options.file), `${name}-older${ext}`)
  }

  /** Both files, the older rows first. It fails when one of them can't be read. */
  read(): Reading<Row[]> {
    const { file, parse, keyOf } = this.options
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

  #writeOlder(rows: readonly Row[]) {
    this.#write(this.#olderFile, rows)
    this.#older = new Set(rows)
  }

  #write(file: string, rows: readonly Row[]) {
    writeState(file, rows, { flush: true, flushFolder: true })
  }
}
