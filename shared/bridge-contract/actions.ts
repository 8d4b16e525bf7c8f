import type { InvoiceItem, InvoiceOptions, InvoiceResult } from '../orders/actions/action-results'
import { type Lines, lines } from '../orders/actions/line-action'
import { byMethod, type LineCalls, marketActions } from '../orders/actions/market-actions'
import type {
  OwnerclanLinkResult,
  OwnerclanOrderPreview,
  OwnerclanPlaceOptions,
  OwnerclanPlaceResult,
} from '../ownerclan/order-results'
import { isRecord } from '../base/checks'
import type { DeletionPlan } from '../products/keeping/deletion-record'
import type { RegisterPreview } from '../products/registration-record'
import { type ArgumentCheck, anything, call, flag, listOf, optional, own, text } from './define'

type Claim = (storeId: string, productOrderNos: string[], decision: string) => unknown
type ProductRequest<Result = void> = (storeId: string, request: unknown) => Result

const texts = listOf(text)

const invoiceItem: ArgumentCheck<InvoiceItem> = (value): value is InvoiceItem =>
  isRecord(value) &&
  text(value.productOrderNo) &&
  text(value.trackingNumber) &&
  text(value.deliveryCompanyCode)
const invoiceOptions: ArgumentCheck<InvoiceOptions> = (value): value is InvoiceOptions =>
  isRecord(value) && flag(value.confirmFirst)
const placeOptions: ArgumentCheck<OwnerclanPlaceOptions> = (value): value is OwnerclanPlaceOptions =>
  isRecord(value) &&
  [value.confirmDuplicate, value.confirmUncertain].every((one) => one === undefined || flag(one))

export const actions = {
  ...byMethod<LineCalls>((id) => marketActions[id].call),
  previewOwnerclanOrder: call<
    (storeId: string, orderNo: string, productOrderNos: string[]) => OwnerclanOrderPreview
  >([text, text, texts], own),
  placeOwnerclanOrder: call<
    (
      storeId: string,
      orderNo: string,
      productOrderNos: string[],
      options?: OwnerclanPlaceOptions,
    ) => OwnerclanPlaceResult
  >([text, text, texts, optional(placeOptions)], own),
  markSupplierOrdered: call<(storeId: string, productOrderNos: string[], note?: string) => unknown>(
    [text, texts, optional(text)],
    own,
  ),
  unmarkSupplierOrdered: call<Lines>(lines, own),
  linkOwnerclanOrders: call<(storeId: string, orderNo: string, purchaseIds: string[]) => OwnerclanLinkResult>(
    [text, text, texts],
    own,
  ),
  registerInvoices: call<(storeId: string, items: InvoiceItem[], options: InvoiceOptions) => InvoiceResult>(
    [text, listOf(invoiceItem), invoiceOptions],
    own,
  ),
  handleReturn: call<Claim>([text, texts, text], own),
  handleExchange: call<Claim>([text, texts, text], own),
  previewProductDeletion: call<ProductRequest<DeletionPlan>>([text, anything], own),
  // These return when the work has begun. What becomes of it is told as the progress of the store.
  deleteProducts: call<ProductRequest>([text, anything], own),
  deleteReviewedProducts: call<ProductRequest>([text, anything], own),
  addRandomProducts: call<ProductRequest>([text, anything], own),
  previewRandomProducts: call<ProductRequest<RegisterPreview>>([text, anything], own),
  registerReviewedProducts: call<ProductRequest>([text, anything], own),
  registerByOwnerclanCodes: call<ProductRequest>([text, anything], own),
  testOwnerclanLogin: call<(storeId: string, input: unknown) => unknown>([text, anything], own),
}
