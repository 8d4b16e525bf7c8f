import { namesOf } from '../../shared/market/marketplace'
import { element } from '../ui/elements'

/** The short sign of a marketplace that stands beside its name. */
export function marketMark(market: string): HTMLElement {
  const made = element('span', undefined, 'market-mark only-seen')
  made.dataset.text = namesOf(market).mark
  return made
}
