import type { AutoCancelMark, AutoInvoiceMark, AutoOrderMark } from '../automation/marks'
import type { MarketplaceType } from '../market/marketplace'
import type { OrderMargin, OwnerclanInfo } from '../ownerclan/match-record'

/** An open claim waits for the seller; work is pending; nothing is left to do. */
export type OrderSection = 'claim' | 'action' | 'done'

export type OrderCategory =
  | '취소요청'
  | '반품요청'
  | '교환요청'
  | '클레임'
  | '입금대기'
  | '신규주문'
  | '발송대기'
  | '발주대기'
  | '발주완료'
  | '송장등록대기'
  | '배송중'
  | '배송완료'
  | '구매확정'
  | '취소완료'
  | '반품완료'
  | '교환완료'
  | '기타'

/** What the supplier matching, the seller and the automations lay over a line after it was read. */
export interface OrderLineOverlays {
  ownerclan?: OwnerclanInfo
  /** Of a line without a live supplier purchase. */
  expectedCost?: number
  /** Of the whole order, on its first line. */
  margin?: OrderMargin
  /** The seller ordered this line elsewhere by hand. */
  supplierManual?: { memo: string; at: number }
  autoOrder?: AutoOrderMark
  autoInvoice?: AutoInvoiceMark
  autoCancel?: AutoCancelMark
}

/** One product of one market order, whatever the marketplace. */
export interface OrderLine extends OrderLineOverlays {
  storeId: string
  storeTitle: string
  orderNo: string
  /** Unique within a store: the key of every action on the line. */
  productOrderNo: string
  /** 0 when the market gave none. */
  orderedAt: number
  paidAt?: number
  /** When the seller confirmed the order on the marketplace. */
  placingOrderAt?: number
  dispatchDueAt?: number
  productName: string
  option?: string
  quantity: number
  ordererName?: string
  receiverName?: string
  sellerProductCode?: string
  /** One vocabulary for all markets (PAYED, DELIVERING, …); an unknown status stays as read. */
  productOrderStatus: string
  claimStatus?: string
  claimReason?: string
  amount?: number
  deliveryFee?: number
  settlementAmount?: number
  appliedFeeRate?: number
  deliveryCompanyName?: string
  deliveryOrderStatus?: string
  invoiceNo?: string
  category: OrderCategory
  section: OrderSection
  /** Only inside the collector: never on a published line. */
  receiverTelNo1?: string
}

export interface OrderSheetProduct {
  productOrderNo: string
  productName: string
  option: string
  quantity: number
  sellerProductCode: string
  productItemManagementCode?: string
}

/** The receiver of one market order. It leaves the main process for one order at a time. */
export interface OrderSheet {
  storeId: string
  marketplaceType?: Exclude<MarketplaceType, 'naver'>
  orderNo: string
  receiverName: string
  receiverTelNo1: string
  receiverTelNo2: string
  receiverZipCode: string
  receiverIntegratedAddress: string
  receiverDisplayBaseAddress: string
  receiverDisplayDetailAddress: string
  productOrderMemo: string
  individualCustomUniqueCode: string
  products: OrderSheetProduct[]
}
