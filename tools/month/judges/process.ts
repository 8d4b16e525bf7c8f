import { readdirSync } from 'node:fs'
import type { Finding } from './finding'

interface Usage {
  timers: number
  files: number
  /** In megabytes. */
  memory: number
}

/** How much more than on the first day is no reason to complain. */
const ROOM: Usage = { timers: 20, files: 10, memory: 30 }
/** By how many megabytes the world grows each day, with its orders, products and history. */
const WORLD = 1.5

/** Whether the application leaves anything behind, day after day. */
export class ProcessJudge {
  #first: Usage | undefined
  #days = 0;

  /** Call it at the end of a day, while the application runs. */
  *look(timers: number): Generator<Finding> {
    const usage: Usage = {
      timers,
      files: process.platform === 'linux' ? readdirSync('/proc/self/fd').length : 0,
      memory: Math.round(process.memoryUsage().heapUsed / 1e6),
    }
    const first = (this.#first ??= usage)
    const room = { ...ROOM, memory: ROOM.memory + WORLD * this.#days++ }
    for (const name of ['timers', 'files', 'memory'] as const) {
      if (usage[name] <= first[name] + room[name]) continue
      const text = `${usage[name]} ${name} after ${first[name]} on the first day`
      yield { judge: 'the process', text, patienceMs: 0, words: ['TROUBLE'] }
    }
  }
}
