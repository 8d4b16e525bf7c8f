export interface GraphqlQuery {
  operationName: string
  query: string
}

/** The most orders that the center lists on a page. */
export const ORDER_PAGE_SIZE = 300

/** All kinds of orders. The center lists only those that are asked for. */
export const orderKinds = [
  'NORMAL_ORDER',
  'GIFTING',
  'TODAY_DISPATCH',
  'PRE_ORDER',
  'SUBSCRIPTION',
  'RENTAL',
  'ARRIVAL_GUARANTEE',
] as const
export type OrderKind = (typeof orderKinds)[number]

/** How many rows a page of a list lacks that its own `pagination` counts. Pages count from 1. */
export function missingRows(
  rows: readonly unknown[],
  { size, totalElements, totalPages }: Readonly<Record<string, unknown>>,
  page: number,
): number {
  const [most, total] = [Number(size), Number(totalElements ?? Number.NaN)]
  const isCounted = most > 0 && Number.isFinite(total)
  const expected = isCounted ? Math.min(most, total - (page - 1) * most) : page <= Number(totalPages) ? 1 : 0
  return Math.max(0, expected - rows.length)
}
