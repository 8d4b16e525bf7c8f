import type { IpcResult } from '../../../shared/bridge-contract'
import type { InvoiceItem, InvoiceOptions } from '../../../shared/orders/actions/action-results'
import type { MarketOrderAction } from '../../../shared/orders/actions/unclear-action'
import { ask } from '../../ui/bridge'
import { type LineOutcome, lineOutcomes, NOT_IN_ANSWER, NOT_SEEN } from './line-outcomes'

/*
 * Each asks for an action on lines of one store and tells what became of each. They reject when no answer came.
 */

export async function confirmLines(
  storeId: string,
  numbers: readonly string[],
): Promise<IpcResult<LineOutcome[]>> {
  const answer = await kovela.actions.confirmMarketOrders(storeId, [...numbers])
  if (!answer.ok) return unlessUnclear(storeId, 'confirm', numbers, answer)
  const { confirmed, failed, skipped } = answer.data
  const missing = { state: 'failed', reason: NOT_IN_ANSWER } as const
  const outcomes = lineOutcomes(numbers, { done: confirmed, failed, skipped }, missing)
  return { ok: true, data: await withUnclear(storeId, 'confirm', outcomes) }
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
  const missing = { state: 'uncertain', reason: NOT_SEEN } as const
  return { ok: true, data: lineOutcomes(numbers, { done: registered, failed, uncertain, skipped }, missing) }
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
  const orders = await ask(kovela.orders.get())
  const unclear = new Set(
    (orders.ok ? orders.data.orders : [])
      .filter((line) => line.storeId === storeId && line.unclearAction?.action === action)
      .map(({ productOrderNo }) => productOrderNo),
  )
  return outcomes.map((outcome) =>
    outcome.state === 'failed' && unclear.has(outcome.productOrderNo)
      ? { ...outcome, state: 'uncertain' }
      : outcome,
  )
}
