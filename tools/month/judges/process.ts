import { readdirSync } from 'node:fs'
import type { Finding } from './finding'

interface Usage {
  timers: number
  files: number
  /** In megabytes. */
  memory: number
}

/** How much more than at the best time is no reason to complain. */
const ROOM: Usage = { timers: 40, files: 10, memory: 30 }
/** By how many megabytes the world grows each day, with its orders, products and history, and the board with it. */
const WORLD = 1

/** Whether the application leaves anything behind, day after day. */
export class ProcessJudge {
  readonly #least: Usage = { timers: Infinity, files: Infinity, memory: Infinity }
  #before: Usage = { timers: 0, files: 0, memory: 0 }
  #days = 0;

  /** Call it at the end of a day, unless the computer is off. */
  *look(timers: number): Generator<Finding> {
    const usage: Usage = {
      timers,
      files: process.platform === 'linux' ? readdirSync('/proc/self/fd').length : 0,
      memory: Math.round(process.memoryUsage().heapUsed / 1e6),
    }
    const room = { ...ROOM, memory: ROOM.memory + WORLD * this.#days++ }
    for (const name of ['timers', 'files', 'memory'] as const) {
      const least = (this.#least[name] = Math.min(this.#least[name], usage[name]))
      // At one moment much may be under way. What is left behind is still there the next day.
      const lasting = Math.min(usage[name], this.#before[name])
      if (lasting <= least + room[name]) continue
      const text = `${lasting} ${name} for two days, and ${least} on another`
      yield { judge: 'the process', text, patienceMs: 0, words: ['TROUBLE'] }
    }
    this.#before = usage
  }
}
