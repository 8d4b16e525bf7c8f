export interface LineSettlement {
  /** What the center expects to pay out for the product: without the delivery fee. */
  settlement?: number
  payAmount?: number
  /** Negative, as the center shows it. */
  payCommission?: number
  deliveryFee?: number
  deliveryDiscount?: number
}

/**
 * What an order line brings the seller, delivery included, since the purchases it is compared with include shipping too.
 * Of the delivery fee the marketplace keeps the payment commission alone, at the rate of the product.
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
