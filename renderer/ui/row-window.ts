import { keyedElements, type ListParts } from './keyed-list'
import { repaint } from './repaint'

export interface RowParts<Item> extends ListParts<Item> {
  /** In pixels. */
  height: (item: Item) => number
  /** Sets what may change on a row that stays: its place in the list, the marks on it. */
  mark: (row: HTMLElement, item: Item, index: number) => void
}

/** So much is drawn above and below what is seen, in pixels. */
const SPARE = 288

/**
 * A long list of which only the rows in view stand in the page, and the one that has the focus. `body` holds them and
 * nothing else; `area` scrolls it.
 */
export function rowWindow<Item>(area: HTMLElement, body: HTMLElement, parts: RowParts<Item>) {
  let items: readonly Item[] = []
  /** Where each row begins, and where the last one ends. */
  let tops: number[] = [0]
  let places = new Map<string, number>()
  const placeRows = keyedElements(body, parts)
  let drawn: ReadonlyMap<string, HTMLElement> = new Map()

  const topOf = (index: number) => tops[index] ?? 0

  /** The row at this height of the list. */
  function rowAt(height: number) {
    let [first, last] = [0, items.length - 1]
    while (first < last) {
      const middle = Math.ceil((first + last) / 2)
      if (topOf(middle) <= height) first = middle
      else last = middle - 1
    }
    return first
  }

  function draw() {
    const from = rowAt(area.scrollTop - SPARE)
    const to = Math.min(items.length, rowAt(area.scrollTop + area.clientHeight + SPARE) + 1)
    const wanted = new Set(Array.from({ length: to - from }, (_, index) => from + index))
    for (const [key, row] of drawn) {
      const index = row.contains(document.activeElement) ? places.get(key) : undefined
      if (index !== undefined) wanted.add(index)
    }
    drawn = placeRows(items.filter((_, index) => wanted.has(index)))
    for (const [key, row] of drawn) {
      const index = places.get(key) ?? 0
      const item = items[index]
      if (item === undefined) continue
      row.style.top = `${topOf(index)}px`
      parts.mark(row, item, index)
    }
  }

  /** How far the list must be scrolled so that the first row in view which is still there stays where it is. */
  function sameView(before: { items: typeof items; tops: number[]; from: number }) {
    for (let index = before.from; index < before.items.length; index += 1) {
      const item = before.items[index]
      const place = item === undefined ? undefined : places.get(parts.key(item))
      if (place !== undefined) return topOf(place) + area.scrollTop - (before.tops[index] ?? 0)
    }
    return area.scrollTop
  }

  area.addEventListener('scroll', draw, { passive: true })
  new ResizeObserver(draw).observe(area)

  /** Takes the new list. `keep` leaves the rows under the seller's eyes where they are. */
  function show(next: readonly Item[], keep: boolean) {
    repaint(body, () => {
      const before = { items, tops, from: rowAt(area.scrollTop) }
      items = next
      tops = [0]
      for (const item of items) tops.push((tops.at(-1) ?? 0) + parts.height(item))
      places = new Map(items.map((item, index) => [parts.key(item), index]))
      body.style.height = `${tops.at(-1) ?? 0}px`
      if (area.clientHeight > 0 && area.scrollTop > 0) area.scrollTop = keep ? sameView(before) : 0
      draw()
    })
  }

  /** Scrolls by the least amount until the row is seen whole, and answers it. All rows are marked anew. */
  function reveal(key: string): HTMLElement | undefined {
    const index = places.get(key)
    if (index !== undefined) {
      const lowest = topOf(index + 1) + body.offsetTop - area.clientHeight
      area.scrollTop = Math.max(lowest, Math.min(area.scrollTop, topOf(index)))
    }
    draw()
    return drawn.get(key)
  }

  /** `refresh` marks the drawn rows anew. */
  return { show, refresh: draw, reveal }
}
