export interface LineSettlement {
  /** The amount that the center will pay for the product, without the delivery fee. */
  settlement?: number
  payAmount?: number
  /** A negative number, as in the center. */
  payCommission?: number
  deliveryFee?: number
  deliveryDiscount?: number
}

/**
 * Returns what the seller receives for an order line, including the delivery fee, because the supplier purchases that
 * it is compared with also include shipping. From the delivery fee the marketplace deducts only the payment
 * commission, at the same rate as for the product.
 */
export function naverSettlementWithDelivery({
  settlement,
  payAmount = 0,
  payCommission = 0,
  deliveryFee = 0,
  deliveryDiscount = 0,
}: LineSettlement): number | undefined {
  if (settlement === undefined || !Number.isFinite(settlement)) return undefined
  const fee = Math.max(0, deliveryFee - deliveryDiscount)
  if (fee === 0) return settlement
  const rate = payAmount > 0 && Number.isFinite(payCommission) ? Math.abs(payCommission) / payAmount : 0
  return Math.round(settlement + fee - fee * rate)
}
