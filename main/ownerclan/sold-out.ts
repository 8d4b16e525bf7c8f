/*
 * Works out from a failed purchase's error which of the bought products or options it says are
 * sold out, and passes those on to the stock reporter. `soldOutIn` turns the error and the order
 * sheet into observations, and `reportSoldOut` starts a report for each of them without waiting.
 * The error object is shared with whoever caught it, and its `stockReportHint` changes as the
 * answers come in.
 */
import type { OrderSheet } from '../../shared/orders/order-line'
import { OwnerclanOrderError, classifyOrderError } from '../../shared/ownerclan/order-error'
import { orderItemKey } from '../../shared/ownerclan/order-input'
import type { OwnerclanOptionAttribute } from '../../shared/ownerclan/purchase-record'
import { messageOf } from '../base/errors'
import type { OrderContext } from './purchases/order-context'
import type { StockObservation, StockReportStatus } from './stock-reporter'

export type ReportStock = (observation: StockObservation) => Promise<StockReportStatus>

/**
 * The Korean words stand without `\b`, which in JavaScript knows only ASCII word characters and
 * would not match around them.
 */
const STOCK_WORDS = /재고|품절|\bout of stock\b|\bsoldout\b|\bsold out\b/i
const OPTION_WORDS = /옵션|variant|\boptions?\b/i

/**
 * Reports what a failed purchase says about the supplier's stock. Does not wait, and changes nothing about the failure
 * but its hint. `attributes`: the options that were to be bought.
 */
export function reportSoldOut(
  report: ReportStock,
  error: unknown,
  { sheet, productOrderNos }: Pick<OrderContext, 'sheet' | 'productOrderNos'>,
  attributes?: ReadonlyMap<string, OwnerclanOptionAttribute[]>,
): { hint: string } | undefined {
  const observations = soldOutIn(error, sheet, productOrderNos, attributes)
  if (observations.length === 0) return undefined
  const hint = '보고 대기 중'
  // Written onto the error itself, so that a holder of the error sees the later text too. A thrown
  // value that is no `Error` gets no hint this way, only the returned one.
  const tell = (text: string | undefined) => {
    if (error instanceof Error) Object.assign(error, { stockReportHint: text })
  }
  tell(hint)
  // A rejected report takes the hint away again. With several observations, the answer that comes
  // last decides the text.
  const texts = { reported: '품절 정보를 서버에 보고했습니다', pending: hint, rejected: undefined }
  const send = async (observation: StockObservation) => {
    try {
      tell(texts[await report(observation)])
    } catch {
      // The purchase has failed for its own reason.
    }
  }
  // Nobody awaits these promises, so `send` must catch everything itself, or a failing report
  // would become an unhandled rejection.
  for (const observation of observations) void send(observation)
  return { hint }
}

function soldOutIn(
  error: unknown,
  { storeId, products }: Pick<OrderSheet, 'storeId' | 'products'>,
  productOrderNos: readonly string[],
  attributes?: ReadonlyMap<string, OwnerclanOptionAttribute[]>,
): StockObservation[] {
  const text = messageOf(error)
  const missing = error instanceof OwnerclanOrderError ? error.missingOption : undefined
  const { category } = classifyOrderError(error)
  // Without a named missing option, the wording and the category must both point to stock, and the
  // caller must have passed `attributes`.
  const told =
    attributes !== undefined &&
    STOCK_WORDS.test(text) &&
    (category === 'stock' || category === 'option_mismatch')
  if (missing === undefined && !told) return []
  const ofOption = missing !== undefined || OPTION_WORDS.test(text)
  // Item codes in the message narrow the report to those products. A message without one concerns
  // all the bought products.
  const named: readonly string[] = text.match(/W[0-9A-Z]{6}/g) ?? []
  return products.flatMap((product): StockObservation[] => {
    if (!productOrderNos.includes(product.productOrderNo)) return []
    const itemKey = orderItemKey(product.sellerProductCode)
    if (missing !== undefined && missing.itemKey !== itemKey) return []
    if (named.length > 0 && !named.includes(itemKey)) return []
    const chosen = missing?.attributes ?? attributes?.get(product.productOrderNo) ?? []
    // An option report that cannot say which option would be useless, so the product is left out.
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
