import type { OrderSheet } from '../../shared/orders/order-line'
import { OwnerclanOrderError, classifyOrderError } from '../../shared/ownerclan/order-error'
import { orderItemKey } from '../../shared/ownerclan/order-input'
import type { OwnerclanOptionAttribute } from '../../shared/ownerclan/purchase-record'
import { messageOf } from '../base/errors'
import type { StockObservation } from './stock-reporter'

const STOCK_WORDS = /재고|품절|\bout of stock\b|\bsoldout\b|\bsold out\b/i
const OPTION_WORDS = /옵션|variant|\boptions?\b/i

/** What a failed purchase says about the supplier's stock. `attributes`: the options that were to be bought. */
export function soldOutIn(
  error: unknown,
  { storeId, products }: Pick<OrderSheet, 'storeId' | 'products'>,
  productOrderNos: readonly string[],
  attributes?: ReadonlyMap<string, OwnerclanOptionAttribute[]>,
): StockObservation[] {
  const text = messageOf(error)
  const missing = error instanceof OwnerclanOrderError ? error.missingOption : undefined
  const { category } = classifyOrderError(error)
  const told =
    attributes !== undefined &&
    STOCK_WORDS.test(text) &&
    (category === 'stock' || category === 'option_mismatch')
  if (missing === undefined && !told) return []
  const ofOption = missing !== undefined || OPTION_WORDS.test(text)
  const named: readonly string[] = text.match(/W[0-9A-Z]{6}/g) ?? []
  return products.flatMap((product): StockObservation[] => {
    if (!productOrderNos.includes(product.productOrderNo)) return []
    const itemKey = orderItemKey(product.sellerProductCode)
    if (missing !== undefined && missing.itemKey !== itemKey) return []
    if (named.length > 0 && !named.includes(itemKey)) return []
    const chosen = missing?.attributes ?? attributes?.get(product.productOrderNo) ?? []
    if (ofOption && chosen.length === 0) return []
    return [
      {
        itemKey,
        observed: ofOption ? 'option-soldout' : 'soldout',
        source: 'app.order',
        storeId,
        ...(ofOption && { options: [{ attributes: chosen }] }),
        evidence: { code: missing === undefined ? 'OC_STOCK' : 'OC_OPTION_MISMATCH' },
      },
    ]
  })
}
