import { isRotationHour } from '../../shared/products/keeping/rotate'
import type { Clock } from '../base/clock'
import type { ComparedCatalog } from './catalog/product-catalog'

interface OtherExchangesDeps {
  clock: Pick<Clock, 'now'>
  /** Compares the store's catalog with its marketplace. */
  compare: (storeId: string) => Promise<unknown>
}

/**
 * Each computer knows only its own exchanges. So after it has got the automatic work, the products that have come and gone
 * since its last comparison must tell whether another one has exchanged some.
 */
export class OtherExchanges {
  /** How many have, at the first comparison since then. */
  readonly #changes = new Map<string, number>()
  #isOwner = false
  /** Another computer has done the automatic work at an hour in which products are exchanged. */
  #isFromOther = false

  constructor(private readonly deps: OtherExchangesDeps) {}

  /** Call it with whether this computer does the automatic work; `forNow`: nobody knows who does. */
  readonly automatic = (on: boolean, forNow: boolean) => {
    if (on && !this.#isOwner) this.#changes.clear()
    this.#isOwner = on
    if (!on && !forNow && isRotationHour(this.deps.clock.now())) this.#isFromOther = true
  }

  readonly noteCompared = ({ storeId, isFirst, added, removed }: Omit<ComparedCatalog, 'doubled'>) => {
    if (this.#changes.has(storeId)) return
    const isFromOther = this.#isFromOther
    // Where that is not seen, as many may have gone as an exchange has.
    const gone = removed ?? (isFromOther && added > 0 ? Infinity : 0)
    // A catalog that has just been built tells nothing of before.
    this.#changes.set(storeId, isFirst && !isFromOther ? 0 : Math.max(added, gone))
  }

  /**
   * Whether the store has probably had an exchange of so many products elsewhere. Says so once. Undefined when it can't be
   * told yet.
   */
  readonly hadOne = async (storeId: string, count: number): Promise<boolean | undefined> => {
    if (!this.#changes.has(storeId)) await this.deps.compare(storeId).catch(() => {})
    const changes = this.#changes.get(storeId)
    // A list that can't be read for days must not end the exchanges of a seller who has a single computer.
    if (changes === undefined) return this.#isFromOther ? undefined : false
    this.#changes.set(storeId, 0)
    return changes >= count / 2
  }
}
