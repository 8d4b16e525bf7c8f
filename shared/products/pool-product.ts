import { recordOf } from '../base/checks'
import { recordsIn } from '../smartstore/center-values'
import type { PreparedProduct } from './prepared-product'
import { isItemKey } from './seller-code'

const textsIn = (value: unknown): string[] =>
  (Array.isArray(value) ? value : []).filter((text) => typeof text === 'string')

/**
 * Reads products as the backend keeps them. Some are years old, so lists may be missing. Amounts are checked by the
 * rules that count with them.
 */
export const poolProducts = (items: unknown): PreparedProduct[] =>
  recordsIn(items).flatMap((item) => {
    const { productId, title, naver } = item
    if (typeof productId !== 'string' || !isItemKey(productId) || typeof title !== 'string') return []
    const listing = recordOf(naver)
    const product = {
      ...item,
      images: textsIn(item.images),
      tags: textsIn(item.tags),
      certificateInformation: recordsIn(item.certificateInformation),
      options: recordsIn(item.options).map((option) => ({
        ...option,
        optionAttributes: recordsIn(option.optionAttributes),
      })),
      naver: { ...listing, category: recordOf(listing.category) },
    }
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- the other fields are as we have stored them
    return [product as unknown as PreparedProduct]
  })
