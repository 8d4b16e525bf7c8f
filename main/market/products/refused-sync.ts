import { messageOf } from '../../base/errors'
import { failedChange } from '../failed-change'
import { type MissedChange, SaveRefusedError } from './product-edits'

/** An option as customers can buy it, or a product without options. */
export interface Offer {
  price: number
  quantity: number
}

/** What is wrong with a product as long as it stays as it is. `wanted`: the same options, as they should be. */
export function missedChange(present: readonly Offer[], wanted: readonly Offer[]): MissedChange {
  const onSale = present.flatMap((offer, place) => {
    const next = wanted[place]
    return offer.quantity > 0 && next !== undefined ? [{ offer, next }] : []
  })
  if (onSale.some(({ next }) => next.quantity === 0)) return 'soldOut'
  return onSale.some(({ offer, next }) => next.price > offer.price) ? 'dearer' : 'nothing'
}

/** Adds to a refusal what it means for the product. All other failures stay as they are. */
export function refusedSync(error: unknown, missed: MissedChange): unknown {
  if (failedChange(error) !== 'refused') return error
  const rejection = error instanceof SaveRefusedError ? error.rejection : undefined
  return new SaveRefusedError(messageOf(error), { missed, ...(rejection && { rejection }) })
}
