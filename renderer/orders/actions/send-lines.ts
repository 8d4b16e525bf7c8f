import type { IpcResult } from '../../../shared/bridge-contract'
import type { InvoiceItem, InvoiceOptions } from '../../../shared/orders/actions/action-results'
import type { OtherLines } from '../../../shared/orders/actions/line-action'
import {
  type LineActionId,
  marketActions,
  type MarketOrderAction,
} from '../../../shared/orders/actions/market-actions'
import { ask } from '../../ui/bridge'
import { type LineOutcome, lineOutcomes, NOT_IN_ANSWER, NOT_SEEN } from './line-outcomes'

const UNSEEN = { state: 'uncertain', reason: NOT_SEEN } as const

/*
 * Each asks for an action on lines of one store and tells what became of each. They reject when no answer came.
 */

export async function sendLines(
  action: LineActionId,
  storeId: string,
  numbers: readonly string[],
): Promise<IpcResult<LineOutcome[]>> {
  const { method, done } = marketActions[action]
  const answer = await kovela.actions[method](storeId, [...numbers])
  if (!answer.ok) return unlessUnclear(storeId, action, numbers, answer)
  const { failed, uncertain, skipped }: OtherLines = answer.data
  const results: { [Name in typeof done]?: string[] } = answer.data
  const lines = { done: results[done] ?? [], failed, uncertain, skipped }
  // Where the store was read again, that has told already what is unclear.
  if (uncertain !== undefined) return { ok: true, data: lineOutcomes(numbers, lines, UNSEEN) }
  const outcomes = lineOutcomes(numbers, lines, { state: 'failed', reason: NOT_IN_ANSWER })
  return { ok: true, data: await withUnclear(storeId, action, outcomes) }
}

export async function registerLines(
  storeId: string,
  items: readonly InvoiceItem[],
  options: InvoiceOptions,
): Promise<IpcResult<LineOutcome[]>> {
  const numbers = items.map(({ productOrderNo }) => productOrderNo)
  const answer = await kovela.actions.registerInvoices(storeId, [...items], options)
  if (!answer.ok) return unlessUnclear(storeId, 'dispatch', numbers, answer)
  const { registered, failed, uncertain, skipped } = answer.data
  return { ok: true, data: lineOutcomes(numbers, { done: registered, failed, uncertain, skipped }, UNSEEN) }
}

/** A failure of the whole call stays one, unless the marketplace may have done something nevertheless. */
async function unlessUnclear(
  storeId: string,
  action: MarketOrderAction,
  numbers: readonly string[],
  failure: IpcResult<never> & { ok: false },
): Promise<IpcResult<LineOutcome[]>> {
  const reason = failure.error.message
  const failed = numbers.map((productOrderNo) => ({ productOrderNo, state: 'failed' as const, reason }))
  const data = await withUnclear(storeId, action, failed)
  return data.some(({ state }) => state === 'uncertain') ? { ok: true, data } : failure
}

/** The marketplace may have worked on lines without answering. The orders carry a mark then. */
async function withUnclear(
  storeId: string,
  action: MarketOrderAction,
  outcomes: LineOutcome[],
): Promise<LineOutcome[]> {
  if (outcomes.every(({ state }) => state !== 'failed')) return outcomes
  const lines = await ask(kovela.orders.getUnclear(storeId))
  const unclear = new Set(
    (lines.ok ? lines.data : [])
      .filter(({ unclearAction }) => unclearAction?.action === action)
      .map(({ productOrderNo }) => productOrderNo),
  )
  return outcomes.map((outcome) =>
    outcome.state === 'failed' && unclear.has(outcome.productOrderNo)
      ? { ...outcome, state: 'uncertain' }
      : outcome,
  )
}
