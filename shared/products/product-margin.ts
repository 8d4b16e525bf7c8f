import { autoOrderProfitRate, NAVER_FEE_RATE } from '../automation/auto-order'
import type { MarketplaceType } from '../market/marketplace'
import { TOSS_PAYMENT_FEE_RATE } from '../toss/settlement'

/** What the marketplaces keep of a price, in percent. Real fees vary with the category and the seller's grade. */
export const PRICE_FEE_ESTIMATES = {
  naver: { feeRate: NAVER_FEE_RATE },
  toss: { saleRate: 8, paymentRate: TOSS_PAYMENT_FEE_RATE, vat: 10 },
  st11: { feeRate: 12 },
} as const satisfies Record<MarketplaceType, object>

/** What is left of a price before anything was ordered. All but the rate are won. */
export interface MarginEstimate {
  revenue: number
  cost: number
  fee: number
  margin: number
  /** In percent; −100 when it cannot be worked out. */
  marginRate: number
}

function estimateFee(market: MarketplaceType, salePrice: number): number {
  if (market === 'toss') {
    const { saleRate, paymentRate, vat } = PRICE_FEE_ESTIMATES.toss
    return Math.round(((salePrice * (saleRate + paymentRate)) / 100) * (1 + vat / 100))
  }
  return Math.round((salePrice * PRICE_FEE_ESTIMATES[market].feeRate) / 100)
}

/** In percent. With less a sale may be a loss, because real fees are sometimes higher. */
const LEAST_MARGIN = 5

/** Whether something is still sold with a profit. */
export const isProfitable = (market: MarketplaceType, price: number, cost: number): boolean =>
  estimateMargin(market, price, cost).marginRate >= LEAST_MARGIN

interface SupplierProduct {
  price: number
  options?: { key: string; price?: number }[]
}

/** What the product or one of its options costs at the supplier; undefined when it has no such option. */
export function ocCost({ price, options = [] }: SupplierProduct, optionCode?: string): number | undefined {
  if (!optionCode) return price
  const option = options.find(({ key }) => key === optionCode)
  return option && (option.price ?? price)
}

/** By the formula that holds back automatic orders with a low margin. */
export function estimateMargin(market: MarketplaceType, revenue: number, cost: number): MarginEstimate {
  const fee = estimateFee(market, revenue)
  const rate = autoOrderProfitRate(revenue, cost, fee)
  const marginRate = rate === undefined ? -100 : Math.round(rate * 10) / 10
  return { revenue, cost, fee, margin: revenue - cost - fee, marginRate }
}
