/** Toss takes this much of each payment besides its fee for the sale, in percent. It depends on the seller's grade. */
export const TOSS_PAYMENT_FEE_RATE = 3
/** Both fees carry VAT. */
const VAT_PERCENT = 10

interface TossSale {
  /** Of the whole line. */
  price: number | undefined
  deliveryFee?: number
  /** The fee for the sale, in percent. Delivery is free of it. */
  feeRate: number | undefined
}

/** What is left of a line for the seller. Undefined when Toss doesn't say what it takes. */
export function tossSettlementAmount({ price, deliveryFee = 0, feeRate }: TossSale): number | undefined {
  if (price === undefined || feeRate === undefined || feeRate < 0) return undefined
  const paid = price + deliveryFee
  // Whole numbers as long as possible, so that a half stays one.
  const fees = (price * feeRate + paid * TOSS_PAYMENT_FEE_RATE) * (100 + VAT_PERCENT)
  return Math.round((paid * 10_000 - fees) / 10_000)
}
