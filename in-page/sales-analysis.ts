import { isRecord } from '../shared/base/checks'
import type { SalesPeriod } from '../shared/sales/period'
import { request } from './center-request'

const SIZE = 100
const LAST_PAGE = 50

/** Reads the sales of each period. Where there is one, the answer holds only the row of the whole store. */
export async function readSales(periods: readonly SalesPeriod[]): Promise<unknown[]> {
  const answers: unknown[] = []
  for (const period of periods) answers.push(await readPeriod(period))
  return answers
}

async function readPeriod({ from, to }: SalesPeriod): Promise<unknown> {
  for (let page = 0; ; page++) {
    const answer = await request('/api/v1/seller-insight/store-analytics/metrics/query', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({
        reportType: 'SALES',
        dimensionType: 'CATG1',
        dimensionKey: 'ALL',
        searchType: 'COUNT',
        interval: 'TOTAL',
        expandChannelProducts: false,
        startDate: from,
        endDate: to,
        page,
        size: SIZE,
      }),
    })
    const { metrics, size, totalCount }: Record<string, unknown> = isRecord(answer) ? answer : {}
    const rows: unknown[] = Array.isArray(metrics) ? metrics : []
    const whole = rows.find(
      (row) => isRecord(row) && isRecord(row.dimension) && row.dimension.category1Id === 'ALL',
    )
    if (whole !== undefined) return { metrics: [whole] }
    const read = (page + 1) * (Number(size) || rows.length)
    if (rows.length === 0 || read >= Number(totalCount ?? Number.NaN) || page === LAST_PAGE) return answer
  }
}
