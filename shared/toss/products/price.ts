import { isRecord } from '../../base/checks'
import { JOINT } from '../../products/center/center-option'
import type { PlannedPrice, PriceTarget } from '../../products/center/center-price'
import { sellerCode, withoutPrefix } from '../../products/seller-code'
import { TOSS_LOWEST_PRICE } from '../options/items'
import type { TossDetailItem, TossProductDetail } from './product'
import { tossInspecting } from './status'

/*
 * Of all shops that sell the same, Toss shows the one with the lowest final price first. That is the winner price, which a
 * shop reaches by lowering what customers pay by the difference.
 */

/** A row of the center's price management. */
export interface TossPriceItem {
  id: number
  productId: number
  productName: string
  /** Of the option. */
  name?: string
  salePrice: number
  /** What Toss compares. */
  finalPrice: number
  recommendedPrice?: number
  itemWinnerPrice?: number
  isWinnerItem: boolean
  deliveryFeeType?: string
  deliveryCost?: number
}

interface WinnerTarget {
  winnerFinalPrice: number
  decrease: number
  targetSalePrice: number
  /** In percent of the final price, with two decimals. */
  decreaseRate: number
}

/** Whether Toss gives this shop a winner price for each item. `toggles`: the center's own file of such switches. */
export function isItemWinnerEnabled(toggles: unknown, merchantId: number): boolean {
  const pricePreauth = isRecord(toggles) ? toggles.pricePreauth : undefined
  const merchantIds = isRecord(pricePreauth) ? pricePreauth.merchantIds : undefined
  if (merchantIds === '*') return true
  return (
    Array.isArray(merchantIds) && merchantIds.some((id) => id === '*' || String(id) === String(merchantId))
  )
}

export const isWinnerCandidate = (item: TossPriceItem, hasItemWinner: boolean): boolean =>
  hasItemWinner
    ? !item.isWinnerItem && item.itemWinnerPrice !== undefined
    : item.recommendedPrice !== undefined && item.finalPrice > item.recommendedPrice

export function calculateWinnerTarget(item: TossPriceItem, hasItemWinner: boolean): WinnerTarget | undefined {
  const { salePrice, finalPrice } = item
  const winnerFinalPrice = hasItemWinner ? item.itemWinnerPrice : item.recommendedPrice
  if (winnerFinalPrice === undefined) return undefined
  const decrease = finalPrice - winnerFinalPrice
  return {
    winnerFinalPrice,
    decrease,
    targetSalePrice: salePrice - decrease,
    decreaseRate: finalPrice > 0 ? Math.round((decrease / finalPrice) * 10_000) / 100 : 0,
  }
}

interface Gap {
  finalPrice: number
  winnerFinalPrice: number
  itemId?: number
}

/** The smallest difference first, as a share of the price. */
export function sortWinnerCandidates<Candidate extends Gap>(candidates: readonly Candidate[]): Candidate[] {
  const decreaseOf = ({ finalPrice, winnerFinalPrice }: Gap) => finalPrice - winnerFinalPrice
  const rateOf = (gap: Gap) => (gap.finalPrice > 0 ? decreaseOf(gap) / gap.finalPrice : 0)
  return candidates.toSorted(
    (a, b) => rateOf(a) - rateOf(b) || decreaseOf(a) - decreaseOf(b) || (a.itemId ?? 0) - (b.itemId ?? 0),
  )
}

/** Returns the supplier's code of an item's option. Products without options have none. */
export function extractTossOptionCode(
  itemManagementCode: string,
  productCode: string,
  isSingle: boolean,
): string | undefined {
  const code = withoutPrefix(itemManagementCode)
  const isOption =
    !isSingle &&
    code !== itemManagementCode &&
    !['', '0'].includes(code) &&
    code.toLowerCase() !== `${productCode}_1`.toLowerCase()
  return isOption ? code : undefined
}

export function formatTossOptionName({
  itemName,
  saleOptions,
}: Pick<TossDetailItem, 'itemName' | 'saleOptions'>): string | undefined {
  const values = saleOptions.map(({ optionValue }) =>
    optionValue.type === 'NUMBER' ? `${optionValue.value}${optionValue.unitValue ?? ''}` : optionValue.value,
  )
  return itemName?.trim() || values.filter(Boolean).join(JOINT) || undefined
}

/** What customers pay for the delivery. */
export const deliveryFeeOf = ({ deliveryPolicy }: Pick<TossProductDetail, 'deliveryPolicy'>): number =>
  deliveryPolicy.deliveryFeeType === 'FREE' ? 0 : deliveryPolicy.deliveryFee

export interface TossPricePlan {
  /** Why nothing may be changed. */
  reason?: string
  planned: PlannedPrice[]
  /** What to send. Empty when all prices are right already. */
  putItems: { itemId: number; price: number }[]
}

const TOO_LOW = `판매가는 ${TOSS_LOWEST_PRICE}원 이상이어야 합니다`

const isPrice = (price: number) => Number.isInteger(price) && price >= TOSS_LOWEST_PRICE

/**
 * Plans new prices of a product. One for the product moves all options by the same amount; those for single options
 * replace that.
 */
export function planTossPriceChange(
  detail: TossProductDetail,
  targets: readonly PriceTarget[],
): TossPricePlan {
  const { items, productInfo } = detail
  const refused = (reason: string, planned: PlannedPrice[] = []) => ({ reason, planned, putItems: [] })
  if (targets.length === 0) return refused('변경할 판매가가 지정되지 않았습니다')
  if (!targets.every(({ price }) => isPrice(price))) return refused(TOO_LOW)
  if (tossInspecting(productInfo.inspectionStatus)) {
    return refused('토스 검수 중인 상품은 가격을 변경할 수 없습니다')
  }
  const prices = new Map<TossDetailItem, number>()
  const representative = targets.find(({ optionCode }) => !optionCode)
  const main = items.find(({ isMainOption }) => isMainOption) ?? items[0]
  if (representative !== undefined && main !== undefined) {
    const difference = representative.price - main.regularSalePrice
    for (const item of items) prices.set(item, item.regularSalePrice + difference)
  }
  for (const { optionCode, price } of targets) {
    if (!optionCode) continue
    const item = items.find(({ itemManagementCode }) => itemManagementCode === sellerCode(optionCode))
    if (item === undefined) return refused(`상품에 해당 옵션이 없습니다: ${optionCode}`)
    prices.set(item, price)
  }

  const plan: TossPricePlan = { planned: [], putItems: [] }
  for (const item of items) {
    const from = item.regularSalePrice
    const to = prices.get(item) ?? from
    plan.planned.push(lineOf(detail, item, to))
    if (!isPrice(to)) return refused(TOO_LOW, plan.planned)
    if (to > item.originPrice) {
      return refused('정가보다 높은 판매가는 가격관리로 바꿀 수 없음', plan.planned)
    }
    if (to !== from) plan.putItems.push({ itemId: Number(item.productItemId), price: to })
  }
  return plan
}

function lineOf(detail: TossProductDetail, item: TossDetailItem, to: number): PlannedPrice {
  const productCode = withoutPrefix(detail.productInfo.productManagementCode)
  const optionCode = extractTossOptionCode(item.itemManagementCode, productCode, detail.items.length <= 1)
  const name = formatTossOptionName(item)
  return {
    ...(optionCode !== undefined && { optionCode }),
    ...(name !== undefined && { name }),
    from: item.regularSalePrice,
    to,
    deliveryFee: deliveryFeeOf(detail),
  }
}
