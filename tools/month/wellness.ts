import { HOUR } from '../../shared/base/time'
import type { World } from './world'

/** What it takes to catch up with what a trouble has held up. */
const RECOVERY_MS = 1.5 * HOUR

/** For how long all has been well: only then may the judges expect everything to be done in time. */
export class Wellness {
  readonly #troubles = new Map<string, number>()
  #wellMs = 0
  #since: number

  constructor(private readonly world: Pick<World, 'time' | 'history'>) {
    this.#since = world.time.now()
  }

  get isWell(): boolean {
    return this.#troubles.size === 0
  }

  get ms(): number {
    return this.#wellMs + (this.#troubles.size === 0 ? this.world.time.now() - this.#since : 0)
  }

  /** Begins a trouble; the returned function ends it. */
  trouble(name: string): () => void {
    const { time, history } = this.world
    history.add(`TROUBLE: ${name}`)
    if (this.#troubles.size === 0) this.#wellMs += time.now() - this.#since
    this.#troubles.set(name, (this.#troubles.get(name) ?? 0) + 1)
    let isOver = false
    return () => {
      if (isOver) return
      isOver = true
      history.add(`over: ${name}`)
      time.after(RECOVERY_MS, () => this.#end(name))
    }
  }

  #end(name: string) {
    const left = (this.#troubles.get(name) ?? 0) - 1
    if (left > 0) this.#troubles.set(name, left)
    else this.#troubles.delete(name)
    if (this.#troubles.size === 0) this.#since = this.world.time.now()
  }
}
