import { repaint } from './repaint'

export interface ListParts<Item> {
  key: (item: Item) => string
  /** While it stays the same, so does the element. */
  signature: (item: Item) => string
  draw: (item: Item) => HTMLElement
}

/** Keeps one element an item in `parent`, which holds nothing else. Answers the function that takes the new items. */
export function keyedList<Item>(parent: HTMLElement, parts: ListParts<Item>) {
  const place = keyedElements(parent, parts)
  return (items: readonly Item[]) => repaint(parent, () => place(items))
}

/** The same without regard for the seller's hands; its function answers the elements by their keys. */
export function keyedElements<Item>(parent: HTMLElement, { key, signature, draw }: ListParts<Item>) {
  let drawn = new Map<string, { signature: string; node: HTMLElement }>()
  return (items: readonly Item[]): ReadonlyMap<string, HTMLElement> => {
    const next: typeof drawn = new Map()
    for (const item of items) {
      const sign = signature(item)
      const old = drawn.get(key(item))
      next.set(key(item), old?.signature === sign ? old : { signature: sign, node: draw(item) })
    }
    const elements = new Map(Array.from(next, ([name, { node }]) => [name, node]))
    const staying = new Set(elements.values())
    for (const { node } of drawn.values()) if (!staying.has(node)) node.remove()
    drawn = next
    placeInOrder(parent, [...staying])
    return elements
  }
}

/** An element that is moved loses the focus: the others are put around the one that has it. */
function placeInOrder(parent: Element, nodes: readonly HTMLElement[]) {
  const focused = nodes.findIndex((node) => node.contains(document.activeElement))
  let after: Element | null = nodes[focused] ?? null
  for (const node of nodes.slice(0, Math.max(focused, 0)).toReversed()) {
    if (node.nextElementSibling !== after) parent.insertBefore(node, after)
    after = node
  }
  let before: Element | null = nodes[focused] ?? null
  for (const node of nodes.slice(focused + 1)) {
    const place: Element | null = before === null ? parent.firstElementChild : before.nextElementSibling
    if (place !== node) parent.insertBefore(node, place)
    before = node
  }
}
