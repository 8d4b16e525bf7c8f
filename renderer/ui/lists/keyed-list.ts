import { repaint } from '../repaint'

export interface ListParts<Item> {
  key: (item: Item) => string
  /** The element is redrawn only when this changes. */
  signature: (item: Item) => string
  draw: (item: Item) => HTMLElement
}

/** Keeps one element per item in `parent`, which holds nothing else. Returns the function that takes new items. */
export function keyedList<Item>(parent: HTMLElement, parts: ListParts<Item>) {
  const place = keyedElements(parent, parts)
  return (items: readonly Item[]) => repaint(parent, () => place(items))
}

/** Like `keyedList`, but never waits for the seller to let go. Its function returns the elements by their keys. */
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

/** An element loses the focus when it is moved, so the others are placed around the focused one. */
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
