import { textOf } from '../orders/reading/values'

export type SellerOfficeRow = Readonly<Record<string, unknown>>

/** An amount in won, as in `12,900`. */
export function moneyOf(value: unknown): number | undefined {
  const text = textOf(value).replaceAll(',', '').trim()
  const amount = Number(text)
  return text !== '' && Number.isFinite(amount) ? amount : undefined
}

/** A number of pieces, written like an amount. An order has at least one. */
export const quantityOf = (value: unknown): number => moneyOf(value) || 1
