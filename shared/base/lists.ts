/** Cuts a list into parts of at most this length. */
export function batches<Item>(items: readonly Item[], size: number): Item[][] {
  const parts: Item[][] = []
  for (let first = 0; first < items.length; first += size) parts.push(items.slice(first, first + size))
  return parts
}
