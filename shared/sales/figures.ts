/*
 * Turns the raw answers of two marketplaces into the same SalesFigures, so that they can be added
 * up. The readers for Naver and Toss check the shape of an answer first and throw an error that
 * names the fields that are off, rather than pass on a wrong number. The Toss summary has no order
 * count, so its reader leaves null there, and tossOrderCount works the count out separately by
 * paging through the sold items. sumFigures adds up what the readers return.
 */
import { isRecord } from '../base/checks'

/** In won, as the marketplace counts them. */
export interface SalesFigures {
  salesAmount: number
  refundAmount: number
  netSalesAmount: number
  /** Cancelled orders included; null where it can't be told. */
  orderCount: number | null
}

const NAVER = '네이버 판매분석'
const TOSS = '토스 매출 인사이트'

const changed = (what: string, fields: readonly string[]) =>
  new Error(`${what} 응답 형식이 바뀌었습니다 (${fields.join(', ')}).`)

/**
 * Takes finite numbers and plain decimal texts: '200.5' gives 200.5, while '12,300', '' and null
 * give undefined. Zero is a real amount, so callers must compare with undefined and not test for
 * truthiness.
 */
function amountOf(value: unknown): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined
  return typeof value === 'string' && /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : undefined
}

/** Reads amounts of a record. Throws an error that names the fields that hold none. */
function amountsIn<Field extends string>(
  what: string,
  row: unknown,
  fields: readonly Field[],
): Record<Field, number> {
  if (!isRecord(row)) throw changed(what, [])
  const wrong = fields.filter((field) => amountOf(row[field]) === undefined)
  if (wrong.length > 0) throw changed(what, wrong)
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- it has exactly these fields
  return Object.fromEntries(fields.map((field) => [field, amountOf(row[field])])) as Record<Field, number>
}

/** `reply`: one answer of the SmartStore sales analysis. */
export function naverSalesFigures(reply: unknown): SalesFigures {
  if (!isRecord(reply)) throw changed(NAVER, [])
  const { metrics } = reply
  if (!Array.isArray(metrics)) throw changed(NAVER, ['metrics'])
  // Checks the dimension of each row, although the amounts come from one row, because the search
  // for 'ALL' below reads dimension.category1Id without a check.
  const wrong = metrics.flatMap((row: unknown, index) => {
    if (!isRecord(row)) return [`metrics.${index}`]
    if (!isRecord(row.dimension)) return [`metrics.${index}.dimension`]
    return typeof row.dimension.category1Id === 'string' ? [] : [`metrics.${index}.dimension.category1Id`]
  })
  if (wrong.length > 0) throw changed(NAVER, wrong)
  // An empty list counts as no sales and gives zeros. Rows without a total row among them are an
  // error instead.
  if (metrics.length === 0) return sumFigures([])
  const whole: unknown = metrics.find(({ dimension }) => dimension.category1Id === 'ALL')
  if (whole === undefined) throw changed(NAVER, ['전체 행 없음'])
  const fields = ['salesAmount', 'refundAmount', 'netSalesAmount', 'payCount'] as const
  const { payCount, ...amounts } = amountsIn(NAVER, whole, fields)
  return { ...amounts, orderCount: payCount }
}

/** `reply`: the summary of the Toss sales insights, which has no number of orders. */
export function tossSalesFigures(reply: unknown): SalesFigures {
  const { gmv, refundAmount, enmv } = amountsIn(TOSS, reply, ['gmv', 'refundAmount', 'enmv'])
  return { salesAmount: gmv, refundAmount, netSalesAmount: enmv, orderCount: null }
}

const TOSS_ITEMS_MAX_PAGES = 30

/**
 * Counts the orders in the list of sold items, which begins with the best-selling one. Returns null unless the items
 * add up exactly to the store's sales.
 */
export async function tossOrderCount(
  gmv: number,
  fetchPage: (cursor?: string) => Promise<unknown>,
): Promise<number | null> {
  let count = 0
  let sales = 0
  let cursor: string | undefined
  const seen = new Set<string>()
  const result = () => (sales === gmv ? count : null)
  for (let page = 1; page <= TOSS_ITEMS_MAX_PAGES; page++) {
    const { items, next } = itemsIn(await fetchPage(cursor))
    for (const item of items) {
      // With the best-selling items first, the first item without sales ends the count. Its own
      // orders are not added.
      if (item.gmv === 0) return result()
      count += item.orderCount
      sales += item.gmv
    }
    if (next === undefined) return result()
    // A cursor that comes back would count the same items twice: two pages of 200 would then match
    // a gmv of 400 by accident. So this gives up without comparing the sums.
    if (seen.has(next)) return null
    seen.add(next)
    cursor = next
  }
  return null
}

function itemsIn(reply: unknown) {
  const what = `${TOSS} 상품별`
  if (!isRecord(reply)) throw changed(what, [])
  const { items, paging } = reply
  if (!Array.isArray(items)) throw changed(what, ['items'])
  // undefined marks the last page. null marks a missing paging record, which has to fail, since
  // nothing would tell whether more items follow.
  const next = isRecord(paging) ? (paging.nextCursor ?? undefined) : null
  if (next !== undefined && typeof next !== 'string') {
    throw changed(what, [next === null ? 'paging' : 'paging.nextCursor'])
  }
  const fields = ['gmv', 'orderCount'] as const
  const wrong = items.flatMap((item: unknown, index) =>
    fields
      .filter((field) => !isRecord(item) || amountOf(item[field]) === undefined)
      .map((field) => `items.${index}.${field}`),
  )
  if (wrong.length > 0) throw changed(what, wrong)
  return { items: items.map((item: unknown) => amountsIn(what, item, fields)), next: next || undefined }
}

export function sumFigures(list: readonly SalesFigures[]): SalesFigures {
  const total: SalesFigures = { salesAmount: 0, refundAmount: 0, netSalesAmount: 0, orderCount: 0 }
  for (const { salesAmount, refundAmount, netSalesAmount, orderCount } of list) {
    total.salesAmount += salesAmount
    total.refundAmount += refundAmount
    total.netSalesAmount += netSalesAmount
    // One unknown count makes the total unknown, and it stays null for the rest of the list.
    total.orderCount = total.orderCount === null || orderCount === null ? null : total.orderCount + orderCount
  }
  return total
}
