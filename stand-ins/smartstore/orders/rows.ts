/*
 * Turns an order into the rows that the two lists send. Both kinds of row share the fields of
 * common and add their own times, and the delivery row adds money, courier and address. Missing
 * values become null, so the keys of a row are the same for every order. The list of deliveries
 * filters by deliveryStatus too, which keeps the filter and the status shown in agreement.
 */
import { centerCouriers } from '../../../shared/orders/center-couriers'
import type { Order } from '../../orders/order'

const courierNames = new Map(centerCouriers.map(({ code, name }) => [code, name]))

/**
 * Tests for undefined and not for falsiness, so a time of 0 would still be written as "0".
 */
const digits = (time: number | undefined) => (time === undefined ? null : String(time))

/** The status on the delivery pages, where paid orders wait for their parcel. */
export const deliveryStatus = ({ status }: Order) => (status === 'PAYED' ? 'DISPATCH_WAITING' : status)

export const paidAmount = ({ goods, quantity }: Order) => goods.price * quantity

/**
 * The member id keeps its first four characters, followed by four asterisks. The buyer is also the
 * receiver. A claim number is the product order number with its first digit replaced by 9: 2030001
 * becomes 9030001, so it is the same each time the row is built.
 */
const common = (order: Order) => ({
  orderNo: order.purchase.orderNo,
  productOrderNo: order.productOrderNo,
  productNo: order.goods.productNo,
  productName: order.goods.name,
  productOptionContents: order.option,
  orderQuantity: order.quantity,
  productOrderStatus: order.status,
  orderMemberName: order.purchase.buyer.name,
  orderMemberId: `${order.purchase.buyer.id.slice(0, 4)}****`,
  receiverName: order.purchase.buyer.name,
  quantityClaimYn: order.claimedPieces === undefined ? 'N' : 'Y',
  claimNo: order.claim === undefined ? null : `9${order.productOrderNo.slice(1)}`,
})

/** An element of the order list. Its times are numbers; those of the delivery list are text. */
export const orderRow = (order: Order): Record<string, unknown> => ({
  ...common(order),
  orderDateTime: order.purchase.orderedAt,
  claimStatus: order.claim ?? null,
})

/**
 * Commissions are negative and rounded one by one, so the settlement is a plain sum. For 2 pieces
 * at 10,000: paid 20,000, commissions -726 and -400, settlement 18,874. The delivery fee is not
 * part of it. Rows of one purchase share deliveryBundleGroupSeq, the last nine digits of its order
 * number, which shows that their fee is the same one.
 */
export function deliveryRow(order: Order): Record<string, unknown> {
  const { buyer, memo, deliveryFee, orderNo, orderedAt } = order.purchase
  const paid = paidAmount(order)
  const payCommission = -Math.round(paid * 0.0363)
  const salesCommission = -Math.round(paid * 0.02)
  return {
    orderStatus: deliveryStatus(order),
    orderDateTime: digits(orderedAt),
    payDateTime: digits(order.paidAt),
    placingOrderDateTime: digits(order.placedAt),
    dispatchDueDateTime: digits(order.dueAt),
    dispatchDateTime: digits(order.dispatchedAt),
    deliveryDateTime: digits(order.deliveredAt),
    productUnitPrice: order.goods.price,
    productPayAmt: paid,
    payCommissionAmt: payCommission,
    knowledgeShoppingCommissionAmt: salesCommission,
    settlementExpectAmt: paid + payCommission + salesCommission,
    // Every row has the fee of the whole purchase.
    deliveryBundleGroupSeq: Number(orderNo.slice(-9)),
    deliveryFeeAmt: deliveryFee,
    deliveryFeeDiscountAmt: 0,
    deliveryMethod: 'DELIVERY',
    deliveryCompanyCode: order.courierCode ?? null,
    deliveryCompanyName: courierNames.get(order.courierCode ?? '') ?? null,
    deliveryInvoiceNo: order.invoiceNo ?? null,
    sellerProductManagementCode: order.goods.code,
    orderMemberTelNo: buyer.phone,
    receiverTelNo1: buyer.phone,
    receiverZipCode: buyer.place.zip,
    receiverIntegratedAddress: `${buyer.place.road} ${buyer.door}`,
    receiverDisplayBaseAddress: buyer.place.road,
    receiverDisplayDetailAddress: buyer.door,
    productOrderMemo: memo,
    // At the end, where it costs least: there are thousands of rows.
    ...common(order),
  }
}
