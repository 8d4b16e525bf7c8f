import { namesOf } from '../../shared/market/marketplace'
import { element } from '../ui/elements'

/** The sign of a marketplace, beside its name. */
export function marketMark(market: string): HTMLElement {
  const made = element('span', undefined, 'market-mark only-seen')
  made.dataset.text = namesOf(market).mark
  return made
}
