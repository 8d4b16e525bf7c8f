import type { IpcResult } from '../../shared/bridge-contract'
import type { LineReason } from '../../shared/orders/actions/action-results'
import type { OwnerclanOrderPreview } from '../../shared/ownerclan/order-results'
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
  previewOwnerclanOrder: async () => done(somePreview),
  placeOwnerclanOrder: async () => done({ purchaseIds: ['A260309-5512'], cost: somePreview.cost }),
  linkOwnerclanOrders: async (_store, _orderNo, purchaseIds) => done({ linked: purchaseIds, failed: [] }),
  markSupplierOrdered: async () => done(undefined),
  handleReturn: async () => done(undefined),
  handleExchange: async () => done(undefined),
}

export const because = (productOrderNo: string | undefined, reason: string): LineReason[] =>
  productOrderNo === undefined ? [] : [{ productOrderNo, reason }]

export const somePreview: OwnerclanOrderPreview = {
  itemAmounts: [
    { productOrderNo: '1', itemKey: 'W4K7M11', amount: 34_200 },
    { productOrderNo: '2', itemKey: 'W4K7M12', amount: 17_100 },
  ],
  shippingAmount: 3000,
  extraShippingFeeExists: false,
  cost: 54_300,
  settlement: 68_620,
  margin: 14_320,
  marginRate: 20.87,
  belowMinMargin: false,
  resolvedOptions: [
    { productOrderNo: '1', itemKey: 'W4K7M11', text: '색상: 라이트그레이 / 사이즈: 대형' },
    { productOrderNo: '2', itemKey: 'W4K7M12', text: '색상: 라이트그레이 / 사이즈: 소형' },
  ],
  warnings: [],
}

/** Somebody of the receiver's name has got the same before. */
export const alikePreview: OwnerclanOrderPreview = {
  ...somePreview,
  warnings: [
    {
      code: 'OC_DUPLICATE_SUSPECT',
      message:
        '수취인과 상품·수량이 같은 오너클랜 주문이 있습니다. 오너클랜에서 중복 발주 여부를 직접 확인하세요.',
    },
  ],
}
