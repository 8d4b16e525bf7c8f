import { rawCall } from './define'

type Lines = (storeId: string, productOrderNos: string[]) => unknown
type Claim = (storeId: string, productOrderNos: string[], decision: string) => unknown
type Request = (storeId: string, request: unknown) => unknown

export const actions = {
  confirmMarketOrders: rawCall<Lines>(),
  previewOwnerclanOrder: rawCall<(storeId: string, orderNo: string, productOrderNos: string[]) => unknown>(),
  placeOwnerclanOrder:
    rawCall<(storeId: string, orderNo: string, productOrderNos: string[], options?: unknown) => unknown>(),
  markSupplierOrdered: rawCall<(storeId: string, productOrderNos: string[], note?: string) => unknown>(),
  unmarkSupplierOrdered: rawCall<Lines>(),
  linkOwnerclanOrders: rawCall<(storeId: string, orderNo: string, purchaseIds: string[]) => unknown>(),
  registerInvoices: rawCall<(storeId: string, items: unknown[], options?: unknown) => unknown>(),
  approveCancel: rawCall<Lines>(),
  handleReturn: rawCall<Claim>(),
  handleExchange: rawCall<Claim>(),
  previewProductDeletion: rawCall<Request>(),
  deleteProducts: rawCall<Request>(),
  deleteReviewedProducts: rawCall<(storeId: string, productIds: string[]) => unknown>(),
  addRandomProducts: rawCall<Request>(),
  previewRandomProducts: rawCall<Request>(),
  registerReviewedProducts: rawCall<(storeId: string, ids: string[]) => unknown>(),
  registerByOwnerclanCodes: rawCall<(storeId: string, codes: string[]) => unknown>(),
  testOwnerclanLogin: rawCall<(storeId: string, input: unknown) => unknown>(),
}
