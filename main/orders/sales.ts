import { marketplaces } from '../../shared/market/marketplace'
import type { SalesPeriod } from '../../shared/sales/period'
import type { SalesReading, SalesStore, StoreSalesResult } from '../../shared/sales/view'
import { messageOf } from '../base/errors'
import { classifyFollowUp } from '../diagnostics/classify'
import { diag } from '../diagnostics/diag'

export type ReadSales = (storeId: string, period: SalesPeriod) => Promise<SalesReading>

/** Reads how much a store has sold, from the figures of its marketplace. A failure is the store's result. */
export const storeSales =
  (markets: Readonly<Record<SalesStore['marketplace'], ReadSales>>) =>
  async (store: SalesStore, period: SalesPeriod): Promise<StoreSalesResult> => {
    const { storeId, marketplace } = store
    const { area } = marketplaces[marketplace]
    const operation = 'sales'
    try {
      const reading = await markets[marketplace](storeId, period)
      diag.touch(area, operation)
      return { ...store, ok: true, ...reading }
    } catch (error) {
      const message = messageOf(error, '매출을 조회하지 못했습니다.')
      const cls = classifyFollowUp(error)
      diag.log({ level: 'warn', area, operation, code: 'SALES_FAILED', message, cls, storeId })
      return { ...store, ok: false, error: message }
    }
  }
