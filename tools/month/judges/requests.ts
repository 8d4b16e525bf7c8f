import type { LoggedCall } from '../../../stand-ins/server'
import type { Finding } from './finding'

const WEEK = 7
/** A week may have more orders than another, and fewer nights on which the computer sleeps. */
const MOST = 1.5
const ROOM = 2000

/** Whether the application asks each service about as much as at the beginning, however long the shop has been there. */
export class RequestJudge {
  /** How often each host was asked in the first week that counts. */
  readonly #first = new Map<string, number>()
  #counts = new Map<string, number>()

  heard({ host }: Pick<LoggedCall, 'host'>) {
    this.#counts.set(host, (this.#counts.get(host) ?? 0) + 1)
  }

  /** Call it at the end of each day. */
  *look(day: number): Generator<Finding> {
    if (day % WEEK !== 0) return
    const counts = this.#counts
    this.#counts = new Map()
    // Orders are read thirty days back, so there are more of them each week until then.
    if (day <= 5 * WEEK) return
    for (const [host, count] of counts) {
      const first = this.#first.get(host) ?? count
      this.#first.set(host, first)
      if (count <= MOST * first + ROOM) continue
      const text = `${host} was asked ${count} times in a week, and ${first} times in an earlier one`
      yield { judge: 'requests', text, patienceMs: 0, words: ['TROUBLE'] }
    }
  }
}
