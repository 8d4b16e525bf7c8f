import {
  AUTO_ORDER_MAX_ATTEMPTS,
  isOpenLine,
  isSettled,
  isWithinWindow,
} from '../../../shared/automation/auto-order'
import { MINUTE } from '../../../shared/base/time'
import type { OrderLine } from '../../../shared/orders/order-line'
import { orderKey } from '../../../shared/orders/order-view'
import type { Clock } from '../../base/clock'
import { LISTED_AFTER_MS } from '../../ownerclan/purchases/order-list'
import type { SupplierOrdering } from '../../ownerclan/services'
import type { AutoOrderEntry } from './auto-order-journal'
import type { AutoOrderNews } from './auto-order-news'
import { logAutoOrder } from './auto-order-outcome'
import { linesOfRow } from '../board-orders'
import type { Journal } from '../journal'
import { PATIENCE } from '../long-waits'

const RECHECK = 5 * MINUTE
const SETTLED_RECHECK = 30 * MINUTE
/** An uncertain purchase that was not found this often, over this long, does not exist. */
const ABSENT = { checks: 3, time: LISTED_AFTER_MS }

interface SearchDeps {
  clock: Pick<Clock, 'now'>
  lines: () => readonly OrderLine[]
  journal: Journal<AutoOrderEntry>
  news: AutoOrderNews
  /** A purchase exists. `open` are the lines that are still to be confirmed. */
  found: (row: AutoOrderEntry, open: readonly OrderLine[]) => Promise<void>
  /** There is none, as far as the supplier knows. That must be seen more than once, and then the order is bought anew. */
  absent: (row: AutoOrderEntry) => void
}

interface Search {
  ordering: SupplierOrdering
  /** Whether automatic ordering may work on the store. */
  serves: (storeId: string) => boolean
  /** Resolves with false when nothing more may be done. */
  turn: () => Promise<boolean>
}

/** Looks for purchases of which nobody knows whether they exist. */
export class AutoOrderSearch {
  constructor(private readonly deps: SearchDeps) {}

  /** Returns the orders that were looked for, by their keys. They must not be bought in the same run. */
  async run({ ordering, serves, turn }: Search): Promise<Set<string>> {
    const { clock, journal, news, lines } = this.deps
    const handled = new Set<string>()
    for (const row of journal.list()) {
      const { state, storeId, attempts, recheckAt = 0 } = row
      if (state !== 'uncertain' || !serves(storeId) || attempts >= AUTO_ORDER_MAX_ATTEMPTS) continue
      const now = clock.now()
      const shown = linesOfRow(lines(), row)
      const open = shown.filter((line) => isOpenLine(line) && isWithinWindow(line, now))
      // The seller has confirmed or sent the order meanwhile.
      const settled = open.length === 0 && isSettled(shown, now)
      // Nobody looks for it any more. The buyer waits, so the seller has to look.
      if (open.length === 0 && shown.some(isOpenLine)) news.tell(row, { final: true })
      // A later time was written before the clock was set back.
      const mustWait = recheckAt > now && recheckAt <= now + SETTLED_RECHECK
      if ((open.length === 0 && !settled) || mustWait) continue
      if (!(await turn())) break
      handled.add(orderKey(row))
      await this.#find(ordering, row, open)
      const after = journal.get(orderKey(row))
      const isLong = open.length > 0 && now - row.at > PATIENCE
      if (after?.state === 'uncertain' && isLong) news.tell(after, { final: true })
    }
    return handled
  }

  async #find(ordering: SupplierOrdering, row: AutoOrderEntry, open: readonly OrderLine[]) {
    const { clock, journal, news, found, absent } = this.deps
    // The supplier is not asked about orders with a line that is cancelled.
    const numbers = open.map(({ productOrderNo }) => productOrderNo)
    const answer = await ordering.verifyUncertain(
      open.length > 0 ? { ...row, productOrderNos: numbers } : row,
    )
    // The seller may have taken the order over while the supplier was asked.
    if (journal.get(orderKey(row))?.state !== 'uncertain') return
    const now = clock.now()
    const over = { absentChecks: undefined, uncertainSince: undefined, recheckAt: undefined }
    if (answer.state === 'placed') {
      const { purchaseIds } = answer
      const placed = journal.change(row, { state: 'placed', purchaseIds, at: now, ...over })
      logAutoOrder(placed, 'AUTO_ORDER_RESOLVED')
      await found(placed, open)
    } else if (open.length === 0) journal.change(row, { recheckAt: now + SETTLED_RECHECK })
    else if (answer.state === 'suspect') {
      const held = journal.change(row, { state: 'duplicate_suspect', at: now, ...over })
      news.tell(held)
      logAutoOrder(held, 'AUTO_ORDER_DUPLICATE')
    } else if (answer.state === 'unknown') journal.change(row, { recheckAt: now + RECHECK })
    else {
      const { absentChecks = 0 } = row
      const uncertainSince = Math.min(row.uncertainSince ?? row.at, now)
      if (absentChecks + 1 >= ABSENT.checks && now - uncertainSince >= ABSENT.time) {
        ordering.clearUncertain(row)
        logAutoOrder(journal.change(row, { state: 'retry', ...over }), 'AUTO_ORDER_RETRY_AFTER_ABSENT')
      } else {
        journal.change(row, { uncertainSince, absentChecks: absentChecks + 1, recheckAt: now + RECHECK })
      }
      absent(row)
    }
  }
}
