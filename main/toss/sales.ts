import { type SalesFigures, tossOrderCount, tossSalesFigures } from '../../shared/sales/figures'
import type { SalesPeriod } from '../../shared/sales/period'
import type { SalesReading } from '../../shared/sales/view'
import { CodedError, messageOf } from '../base/errors'
import { classifyFollowUp } from '../diagnostics/classify'
import { diag } from '../diagnostics/diag'
import type { TossCenter } from './center/toss-center'
import type { TossPage } from './center/toss-page'

const INSIGHTS = '/v3/shopping-merchant/sales-insights'

/** Reads from the sales insights of the Toss center how much a store has sold. */
export const tossSales =
  (center: Pick<TossCenter['orders'], 'work'>) =>
  (storeId: string, period: SalesPeriod): Promise<SalesReading> =>
    center.work(storeId, { label: '매출 조회', priority: 'order' }, (page) =>
      readSales(page, storeId, period),
    )

async function readSales(page: TossPage, storeId: string, { from, to }: SalesPeriod): Promise<SalesReading> {
  const read = (list: string, query: Record<string, string> = {}) =>
    page.call(`${INSIGHTS}/${list}?${new URLSearchParams(query)}`, { host: 'merchant' })
  const dataThrough = await read('data-freshness')
  if (typeof dataThrough !== 'string' || !/^\d{4}-\d{2}-\d{2}T/.test(dataThrough)) {
    const message = '토스 매출 인사이트 응답 형식이 바뀌었습니다 (data-freshness).'
    throw new CodedError('SALES_SHAPE', message, { cls: 'drift' })
  }
  const lastDay = dataThrough.slice(0, 10)
  if (from > lastDay) {
    const message = `아직 집계 전 기간입니다. 토스 매출 인사이트는 ${dataThrough}까지 반영되어 있습니다.`
    throw new CodedError('SALES_NOT_READY', message, { cls: 'business' })
  }
  const period = { from, to: to < lastDay ? to : lastDay }
  const figures = tossSalesFigures(await read('summary', period))
  const items = (nextCursor?: string) =>
    // Larger pages come back empty.
    read('items', { ...period, sort: 'GMV', size: '20', ...(nextCursor !== undefined && { nextCursor }) })
  return { period, dataThrough, ...figures, orderCount: await countOrders(storeId, figures, items) }
}

/** The amounts stand without it. */
async function countOrders(
  storeId: string,
  { salesAmount }: SalesFigures,
  items: (cursor?: string) => Promise<unknown>,
): Promise<number | null> {
  try {
    return await tossOrderCount(salesAmount, items)
  } catch (error) {
    diag.log({
      level: 'warn',
      area: 'toss',
      operation: 'sales',
      code: 'TOSS_ORDER_COUNT_FAILED',
      message: `토스 판매건수 조회 실패: ${messageOf(error)}`,
      cls: classifyFollowUp(error),
      storeId,
    })
    return null
  }
}
