import { isRecord } from '../base/checks'
import type { PerStore } from '../account/settings-record'

/*
 * A store id may be any text, even `constructor` or `__proto__`. Read entries with `entryOf`, and build maps with
 * `readPerStore`, a spread or a computed key. `map[id] = value` is not safe.
 */

export function entryOf<Entry>(map: PerStore<Entry> | undefined, storeId: string): Entry | undefined {
  return map !== undefined && Object.hasOwn(map, storeId) ? map[storeId] : undefined
}

/**
 * A new map with the result of `read` for each entry, without those for which it is undefined. Empty for an invalid
 * map.
 */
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
