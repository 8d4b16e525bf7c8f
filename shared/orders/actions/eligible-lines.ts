import type { LineReason } from './action-results'
import type { OrderLine } from '../order-line'

export interface EligibleLines {
  /** Product order numbers. */
  eligible: string[]
  skipped: LineReason[]
}

/**
 * Splits the wanted lines of a store into those that an action may be sent for and those that it is not for. A line that
 * is named twice counts once. `refusal` returns the reason why a line is left out.
 */
export function eligibleLines(
  lines: readonly OrderLine[],
  storeId: string,
  productOrderNos: Iterable<string>,
  refusal: (line: OrderLine) => string | undefined,
): EligibleLines {
  const known = linesOf(lines, storeId)
  const split: EligibleLines = { eligible: [], skipped: [] }
  for (const productOrderNo of new Set(productOrderNos)) {
    const line = known.get(productOrderNo)
    if (line === undefined) {
      // The store could not be read just now. That says nothing about its orders.
      split.skipped.push({ productOrderNo, reason: '현재 수집된 스토어 주문이 아닙니다.', again: true })
      continue
    }
    const reason = refusal(line)
    if (reason === undefined) split.eligible.push(productOrderNo)
    else split.skipped.push({ productOrderNo, reason })
  }
  return split
}

/** The lines of one store by their product order numbers, which other stores may have too. */
export const linesOf = (lines: readonly OrderLine[], storeId: string): Map<string, OrderLine> =>
  new Map(lines.filter((line) => line.storeId === storeId).map((line) => [line.productOrderNo, line]))

/** The reason why a line can't be worked on as an ordinary paid order. */
export function notOrdinaryWork({ section, productOrderStatus }: OrderLine): string | undefined {
  if (section === 'claim') return '클레임 진행 중인 주문입니다.'
  return productOrderStatus === 'PAYED' ? undefined : '결제 완료 상태의 주문이 아닙니다.'
}
