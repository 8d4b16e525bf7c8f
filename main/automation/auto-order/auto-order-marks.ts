import { balanceBlocked, balanceCandidate, balanceHit } from '../../../shared/automation/auto-order'
import { autoOrderChip } from '../../../shared/automation/chips'
import type { OrderLine } from '../../../shared/orders/order-line'
import { orderKey } from '../../../shared/orders/order-view'
import { liveLinks } from '../../../shared/ownerclan/purchases'
import type { Clock } from '../../base/clock'
import type { AutoOrderEntry } from './auto-order-journal'
import { BalanceMarks } from './balance-marks'
import type { Journal } from '../journal'

interface ShortStore {
  storeId: string
  since: number
}

export interface MarksDeps {
  clock: Pick<Clock, 'now' | 'after'>
  /** `auto-order-balance.json` in the data folder. */
  balanceFile: string
  /** Somebody is signed in, and this computer does the automatic work. */
  enabled: () => boolean
  lines: () => readonly OrderLine[]
  /** Shows the marks of all lines. */
  publish: (changed?: readonly { orderNo: string }[]) => void
  balanceChanged: (stores: ShortStore[]) => void
}

/** Whether the line was bought by itself, and the supplier has cancelled that. */
export function isUndone({ state, purchaseIds }: AutoOrderEntry, { ownerclan }: OrderLine): boolean {
  if (state !== 'placed' && state !== 'confirm_failed') return false
  const own = (ownerclan?.links ?? []).filter(({ purchaseId }) => purchaseIds.includes(purchaseId))
  return own.length > 0 && liveLinks(own).length === 0
}

/**
 * Two purchases with the line's item name its order, and nobody has said that both are right, or one does and another has
 * the same receiver.
 */
export const isBoughtTwice = ({ ownerclan }: OrderLine): boolean =>
  ownerclan?.state === 'ordered'
    ? ownerclan.isAgain === true
    : liveLinks(ownerclan?.links).filter(
        ({ matchMethod, holds }) => matchMethod !== 'heuristic' && holds === 'item',
      ).length > 1

/** Automatic ordering could not buy the line, and somebody has done it by hand since. */
const isBoughtSince = ({ state }: AutoOrderEntry, line: OrderLine): boolean =>
  line.ownerclan?.state === 'ordered' &&
  !isBoughtTwice(line) &&
  !['placing', 'placed', 'uncertain', 'confirm_failed'].includes(state)

/** The line waits for a purchase, and would be bought by itself if the supplier account had the money. */
function awaitsMoney(line: OrderLine, row: AutoOrderEntry | undefined): boolean {
  if (!balanceBlocked(line)) return false
  return row?.productOrderNos.includes(line.productOrderNo) ? balanceHit(row) : balanceCandidate(line)
}

/** What the seller sees of automatic ordering on the board. */
export class AutoOrderMarks {
  readonly balance: BalanceMarks
  #told = '[]'

  constructor(
    private readonly deps: MarksDeps,
    private readonly journal: Journal<AutoOrderEntry>,
  ) {
    this.balance = new BalanceMarks({ file: deps.balanceFile, clock: deps.clock })
  }

  /** Shows on a line what has become of its order. */
  lay(line: OrderLine) {
    const { storeId, productOrderNo } = line
    const row = this.journal.get(orderKey(line))
    const since = awaitsMoney(line, row) ? this.#shortSince(storeId) : undefined
    const balanceShort = since !== undefined
    if (row?.productOrderNos.includes(productOrderNo)) {
      const { state, at, profitRate } = row
      const isOver =
        isUndone(row, line) || isBoughtSince(row, line) || (state === 'retry' && row.attempts === 0)
      const isShown = balanceShort || (autoOrderChip(row) !== undefined && !isOver)
      line.autoOrder = isShown
        ? {
            state,
            at,
            ...(profitRate !== undefined && { profitRate }),
            ...(balanceShort && { balanceShort }),
          }
        : undefined
    } else {
      line.autoOrder = balanceShort ? { state: 'insufficient_balance', at: since, balanceShort } : undefined
    }
  }

  /** The stores that wait for money at the supplier. */
  #shortStores(): ShortStore[] {
    return this.balance.storeIds().flatMap((storeId) => {
      const since = this.#shortSince(storeId)
      const waits = this.deps
        .lines()
        .some((line) => line.storeId === storeId && awaitsMoney(line, this.journal.get(orderKey(line))))
      return since !== undefined && waits ? [{ storeId, since }] : []
    })
  }

  show() {
    const short = this.balance.storeIds().map((storeId) => [storeId, this.#shortSince(storeId)])
    this.journal.show(this.deps.publish, JSON.stringify(short))
    this.tellBalance()
  }

  tellBalance() {
    const stores = this.#shortStores()
    const text = JSON.stringify(stores)
    if (text === this.#told) return
    this.#told = text
    this.deps.balanceChanged(stores)
  }

  /** Another computer that does the automatic work may have bought since. */
  #shortSince(storeId: string): number | undefined {
    return this.deps.enabled() ? this.balance.sinceOf(storeId) : undefined
  }
}
