import { element } from '../ui/elements'

type Tone = 'muted' | 'error' | 'warning' | 'done'

export const line = (text: string, tone: Tone = 'muted'): HTMLParagraphElement => element('p', text, tone)

/** Work that goes on without the seller. */
export function workingView(text: string, note?: string): HTMLElement[] {
  const working = element('p', undefined, 'working')
  const ring = element('span', undefined, 'mark')
  ring.dataset.state = 'unknown'
  ring.ariaHidden = 'true'
  working.append(ring, element('span', text))
  return note === undefined ? [working] : [working, line(note)]
}

export const GOES_ON = '다른 작업을 하셔도 됩니다.'

/** A product for which the run did not do what was asked. */
export interface Unfinished {
  kind: string
  product: string
  reason: string
}

/** Folded at first: what matters is how many there are. */
export function unfinishedList(title: string, items: readonly Unfinished[]): HTMLElement[] {
  if (items.length === 0) return []
  const table = element('table', undefined, 'reasons')
  const head = element('tr')
  for (const name of ['결과', '상품', '사유']) {
    const cell = element('th', name)
    cell.scope = 'col'
    head.append(cell)
  }
  table.createTHead().append(head)
  const body = table.createTBody()
  for (const { kind, product, reason } of items) {
    const row = body.insertRow()
    for (const text of [kind, product, reason]) row.insertCell().textContent = text
  }
  const area = element('div', undefined, 'scroll')
  // Reached by keyboard too, since it may scroll.
  area.tabIndex = 0
  area.role = 'group'
  area.ariaLabel = title
  area.append(table)
  const made = element('details')
  made.append(element('summary', title), area)
  return [made]
}
