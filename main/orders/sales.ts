import { type MarketplaceType, marketplaces } from '../../shared/market/marketplace'
import type { SalesPeriod } from '../../shared/sales/period'
import type { SalesStore, StoreSalesResult } from '../../shared/sales/view'
import { messageOf, NotImplementedError } from '../base/errors'
import { classifyFollowUp } from '../diagnostics/classify'
import { diag } from '../diagnostics/diag'
import type { ReadSales } from '../market/market'

/** Reads how much a store has sold, from the figures of its marketplace. A failure is the store's result. */
export const storeSales =
  (markets: Readonly<Partial<Record<MarketplaceType, ReadSales>>>) =>
  async (store: SalesStore, period: SalesPeriod): Promise<StoreSalesResult> => {
    const { storeId, marketplace } = store
    const { area } = marketplaces[marketplace]
    const operation = 'sales'
    try {
      const read = markets[marketplace]
      if (read === undefined) throw new NotImplementedError()
      const reading = await read(storeId, period)
      diag.touch(area, operation)
      return { ...store, ok: true, ...reading }
    } catch (error) {
      const message = messageOf(error, '매출을 조회하지 못했습니다.')
      const cls = classifyFollowUp(error)
      diag.log({ level: 'warn', area, operation, code: 'SALES_FAILED', message, cls, storeId })
      return { ...store, ok: false, error: message }
    }
  }
