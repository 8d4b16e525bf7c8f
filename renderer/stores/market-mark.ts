import { element } from '../ui/elements'

const marks: Readonly<Record<string, string>> = { naver: 'N', toss: 'toss', st11: '11', coupang: 'C' }

/** The sign of a marketplace, beside its name. */
export function marketMark(market: string): HTMLElement {
  const made = element('span', undefined, 'market-mark only-seen')
  made.dataset.text = marks[market] ?? market.slice(0, 1)
  return made
}
