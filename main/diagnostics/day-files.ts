import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { DiagLogEntry } from '../../shared/diagnostics/log-record'
import { DAY } from '../../shared/base/time'

const DAY_FILE = /^diag-([0-9]{4}-[0-9]{2}-[0-9]{2})\.jsonl$/
/** Today and the 13 days before it. */
const KEPT_MS = 13 * DAY

const dateOf = (time: number) => new Date(time).toISOString().slice(0, 10)

/** The log on the disk: one file per day (UTC), one line per entry. */
export class DayFiles {
  #cleanedOn = ''
  /** The disk was full in the middle of a line, so the next entry must start on a new one. */
  #cut = false

  constructor(readonly folder: string) {}

  create() {
    mkdirSync(this.folder, { recursive: true })
  }

  append(entry: DiagLogEntry) {
    // Create it again each time: people open this folder and may delete it.
    this.create()
    const file = join(this.folder, `diag-${dateOf(entry.ts)}.jsonl`)
    const start = this.#cut ? '\n' : ''
    this.#cut = true
    appendFileSync(file, `${start}${JSON.stringify(entry)}\n`, { mode: 0o600 })
    this.#cut = false
  }

  /** Deletes files that are too old, at most once a day. */
  removeOld(now: number) {
    const today = dateOf(now)
    if (today === this.#cleanedOn) return
    this.#cleanedOn = today
    const oldest = dateOf(now - KEPT_MS)
    for (const name of readdirSync(this.folder)) {
      const date = DAY_FILE.exec(name)?.[1]
      if (date !== undefined && date < oldest) rmSync(join(this.folder, name), { force: true })
    }
  }

  /** Returns the content of every line that can be read. */
  *read(): Generator {
    for (const name of readdirSync(this.folder).filter((file) => DAY_FILE.test(file))) {
      for (const line of readFileSync(join(this.folder, name), 'utf8').split('\n')) {
        try {
          yield JSON.parse(line)
        } catch {
          // A line cut off by a crash, or the empty end of the file.
        }
      }
    }
  }
}
