import type { IpcResult } from '../../shared/bridge-contract'
import type { LineReason } from '../../shared/orders/action-results'
import type { SomeHandlers } from './fake-backend'

export const done = <Data>(data: Data): IpcResult<Data> => ({ ok: true, data })

export const refused = (code: string, message: string): IpcResult<never> => ({
  ok: false,
  error: { code, message },
})

/** The marketplaces and the supplier do whatever they are asked to. */
export const obligingActions: SomeHandlers['actions'] = {
  confirmMarketOrders: async (_, numbers) => done({ confirmed: numbers, failed: [], skipped: [] }),
  registerInvoices: async (_, items) =>
    done({
      registered: items.map(({ productOrderNo }) => productOrderNo),
      failed: [],
      uncertain: [],
      skipped: [],
    }),
  approveCancel: async (_, numbers) => done({ approved: numbers, failed: [], uncertain: [], skipped: [] }),
  handleReturn: async () => refused('NOT_IMPLEMENTED', '아직 준비 중인 기능입니다.'),
  handleExchange: async () => refused('NOT_IMPLEMENTED', '아직 준비 중인 기능입니다.'),
}

export const because = (productOrderNo: string | undefined, reason: string): LineReason[] =>
  productOrderNo === undefined ? [] : [{ productOrderNo, reason }]
