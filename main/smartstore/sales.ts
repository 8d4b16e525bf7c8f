import text from '../../in-page/sales-analysis?text'
import { isRecord } from '../../shared/base/checks'
import { naverSalesFigures, sumFigures } from '../../shared/sales/figures'
import { type SalesPeriod, splitPeriod } from '../../shared/sales/period'
import type { SalesReading } from '../../shared/sales/view'
import { CodedError } from '../base/errors'
import { pageScript } from '../base/page-script'
import { type CenterPage, CenterRequestError } from './center/center-page'
import type { WithCenterSession } from './center/center-session'

const sales = pageScript<typeof import('../../in-page/sales-analysis')>(text)

/** Reads from the center's own sales analysis how much a store has sold. */
export const naverSales =
  (withCenterSession: WithCenterSession) =>
  (storeId: string, period: SalesPeriod): Promise<SalesReading> =>
    withCenterSession(storeId, ({ run }) => run((page) => readSales(page, period)))

async function readSales(page: CenterPage, { from, to }: SalesPeriod): Promise<SalesReading> {
  const filter = await page.request('/api/v1/seller-insight/store-analytics/filter?reportType=SALES')
  const dataThrough = isRecord(filter) ? filter.aggregationYmd : undefined
  if (typeof dataThrough !== 'string' || !/^\d{4}-\d{2}-\d{2}$/.test(dataThrough)) {
    const message = '네이버 판매분석 응답 형식이 바뀌었습니다 (aggregationYmd).'
    throw new CodedError('SALES_SHAPE', message, { cls: 'drift' })
  }
  if (from > dataThrough) {
    const message = `아직 집계 전 기간입니다. 네이버 판매분석은 ${dataThrough}까지 집계되어 있습니다(매일 오전 9시 30분쯤 전날까지 갱신).`
    throw new CodedError('SALES_NOT_READY', message, { cls: 'business' })
  }
  const period = { from, to: to < dataThrough ? to : dataThrough }
  const answers = await page.centerCall(sales.call('readSales', splitPeriod(period))).catch(explain)
  await page.assertOwnStore()
  return { period, dataThrough, ...sumFigures(answers.map(naverSalesFigures)) }
}

/** The center says itself why it refuses a period. */
function explain(error: unknown): never {
  if (error instanceof CenterRequestError && isRecord(error.response)) {
    const { message } = error.response
    if (typeof message === 'string' && message !== '') {
      throw new CodedError('SALES_REFUSED', message, { cls: error.cls, cause: error })
    }
  }
  throw error
}
