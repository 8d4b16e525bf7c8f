import type { OptionZeroResult, SoldOutOption } from '../../products/center/center-product'
import { sellerCode, withoutPrefix } from '../../products/seller-code'
import {
  attributeSignature,
  itemsOf,
  ProductDraft,
  signatureOf,
  type St11ProductDetail,
  valuesOf,
} from './detail'

interface St11ZeroPlan extends OptionZeroResult {
  body: St11ProductDetail
  changed: boolean
}

/**
 * Takes these options off sale, or the whole product when none are named. A product without options always stops as a
 * whole. `zeroed` has the places of the options, counted from 0.
 */
export function zeroSt11Items(detail: St11ProductDetail, soldOut?: readonly SoldOutOption[]): St11ZeroPlan {
  const draft = new ProductDraft(detail)
  const { body } = draft
  const items = itemsOf(body)
  if (items.length === 0) {
    draft.set(body, 'stockQuantity', 0)
    return { body, changed: draft.changed, zeroed: ['0'], unmatched: [] }
  }
  const chosen = new Set<number>()
  const unmatched = (soldOut ?? []).filter(({ key, attributes }) => {
    const code = key ? sellerCode(withoutPrefix(key)) : undefined
    const signature = attributeSignature(attributes)
    const places = [...items.keys()].filter((place) => {
      const item = items[place]
      if (item === undefined) return false
      const isNamed = signature !== '' && signatureOf(valuesOf(item)) === signature
      return isNamed || (code !== undefined && item.sellerStockCode === code)
    })
    for (const place of places) chosen.add(place)
    return places.length === 0
  })
  const zeroed = soldOut === undefined ? [...items.keys()] : [...chosen]
  for (const place of zeroed) {
    const item = items[place]
    if (item) draft.set(item, 'quantity', 0)
  }
  draft.sumStock()
  return { body, changed: draft.changed, zeroed: zeroed.map(String), unmatched }
}
