import { groupBy } from '../../shared/base/lists'

/** More entries of one kind than this are folded into one line. */
const MANY = 3

/** Stands before the entries of its kind. They follow only while it is open. */
export interface Fold<Item> {
  fold: string
  entries: readonly Item[]
  isOpen: boolean
}

/** Keeps a list short in which one cause gives an entry for each store or account. */
export function foldKinds<Item>(
  items: readonly Item[],
  kindOf: (item: Item) => string,
  opened: ReadonlySet<string>,
): (Item | Fold<Item>)[] {
  return Array.from(groupBy(items, kindOf)).flatMap(([fold, entries]) => {
    if (entries.length <= MANY) return entries
    const isOpen = opened.has(fold)
    return [{ fold, entries, isOpen }, ...(isOpen ? entries : [])]
  })
}
