import type { OrderLine } from '../../../shared/orders/order-line'
import { textOf } from '../../../shared/orders/reading/values'
import {
  claimedRow,
  productOrderNoOf,
  type TossClaim,
  tossClaimLine,
  type TossOrderRow,
  tossOrderLine,
} from '../../../shared/toss/orders'
import { type ChangedLines, findChanged } from '../../market/orders/changed-lines'
import type { TossPage } from '../center/toss-page'
import { OrderPages } from './order-pages'

/** What Toss lists of them. */
export interface FoundChanges {
  lines: OrderLine[]
  rows: TossOrderRow[]
  claims: TossClaim[]
}

const byRequest = (one: TossClaim, other: TossClaim) =>
  textOf(one.requestedDt) > textOf(other.requestedDt) ? -1 : 1

/** Finds those of the lines that Toss lists as changed by the action, after it was sent for them. */
export async function readChanged(
  page: Pick<TossPage, 'call'>,
  wanted: ChangedLines<'toss'>,
): Promise<FoundChanges> {
  const pages = new OrderPages({ page, signal: new AbortController().signal, sold: { add() {} } })
  const [rows, claims]: [TossOrderRow[], TossClaim[]] = [[], []]
  const lines = await findChanged(wanted, {
    dispatch: async (days) =>
      (await pages.readShipped(days)).map((row) => ({
        productOrderNo: productOrderNoOf(row),
        show(_line, store) {
          rows.push(row)
          return tossOrderLine(store, row)
        },
      })),
    // Only the latest request is the one that was approved. Some pieces may have been cancelled before.
    cancel: async (days) =>
      (await pages.readCancels(days)).toSorted(byRequest).map((claim) => ({
        productOrderNo: productOrderNoOf(claimedRow(claim)),
        show(line, store) {
          claims.push(claim)
          return tossClaimLine(store, 'CANCEL', claim, line)
        },
      })),
  })
  return { lines, rows, claims }
}
