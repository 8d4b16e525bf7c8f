import type { IpcResult } from '../../../shared/bridge-contract'
import { ask } from '../../ui/bridge'
import { type LineOutcome, lineOutcomes, NOT_IN_ANSWER } from './line-outcomes'

/** Confirms lines of one store and tells what became of each. Rejects when no answer came. */
export async function confirmLines(
  storeId: string,
  numbers: readonly string[],
): Promise<IpcResult<LineOutcome[]>> {
  const answer = await kovela.actions.confirmMarketOrders(storeId, [...numbers])
  const { confirmed, failed, skipped } = answer.ok
    ? answer.data
    : {
        confirmed: [],
        skipped: [],
        failed: numbers.map((productOrderNo) => ({ productOrderNo, reason: answer.error.message })),
      }
  const missing = { state: 'failed', reason: NOT_IN_ANSWER } as const
  const outcomes = lineOutcomes(numbers, { done: confirmed, failed, skipped }, missing)
  const data = await withUnclear(storeId, outcomes)
  // A failure of the whole call stays one, unless the marketplace may have done something nevertheless.
  return answer.ok || data.some(({ state }) => state === 'uncertain') ? { ok: true, data } : answer
}

/** The marketplace may have confirmed lines without answering. The orders carry a mark then. */
async function withUnclear(storeId: string, outcomes: LineOutcome[]): Promise<LineOutcome[]> {
  if (outcomes.every(({ state }) => state !== 'failed')) return outcomes
  const orders = await ask(kovela.orders.get())
  const unclear = new Set(
    (orders.ok ? orders.data.orders : [])
      .filter((line) => line.storeId === storeId && line.unclearAction?.action === 'confirm')
      .map(({ productOrderNo }) => productOrderNo),
  )
  return outcomes.map((outcome) =>
    outcome.state === 'failed' && unclear.has(outcome.productOrderNo)
      ? { ...outcome, state: 'uncertain' }
      : outcome,
  )
}
