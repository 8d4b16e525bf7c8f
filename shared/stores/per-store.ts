import { isRecord } from '../base/checks'
import type { PerStore } from '../account/settings-record'

/*
 * Store ids are data: one may be called `constructor` or `__proto__`. Read entries through `entryOf`, and build maps
 * with these functions, a spread or a computed key. `map[id] = value` is not safe.
 */

export function entryOf<Entry>(map: PerStore<Entry> | undefined, storeId: string): Entry | undefined {
  return map !== undefined && Object.hasOwn(map, storeId) ? map[storeId] : undefined
}

/** A new map of the entries that `read` makes something of. A value that is no map gives an empty one. */
export function readPerStore<Entry>(
  value: unknown,
  read: (entry: unknown, storeId: string) => Entry | undefined,
): PerStore<Entry> {
  const entries: [string, Entry][] = []
  for (const [storeId, stored] of isRecord(value) ? Object.entries(value) : []) {
    const entry = read(stored, storeId)
    if (entry !== undefined) entries.push([storeId, entry])
  }
  return Object.fromEntries(entries)
}
