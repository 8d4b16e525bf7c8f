import { isRecord } from '../../base/checks'

/* What the backend can store. It refuses a product of which any part is larger. */

const LONGEST_TEXT = 4096
const longestTexts = new Map([
  ['title', 500],
  ['certificationInfo', 20_000],
  ['description', 200_000],
])
const LONGEST_LIST = 100
const longestLists = new Map([
  ['images', 30],
  ['options', 500],
])
const LARGEST_RECORD = 300 * 1024

/** `path` leads to the value: `options[].optionAttributes`. */
export function exceedsStorageBounds(value: unknown, path = ''): boolean {
  if (typeof value === 'string') return value.length > (longestTexts.get(path) ?? LONGEST_TEXT)
  if (typeof value === 'number') return !Number.isFinite(value)
  if (Array.isArray(value)) {
    const most = longestLists.get(path) ?? LONGEST_LIST
    return value.length > most || value.some((entry) => exceedsStorageBounds(entry, `${path}[]`))
  }
  if (!isRecord(value)) return false
  return Object.entries(value).some(([name, member]) =>
    exceedsStorageBounds(member, path === '' ? name : `${path}.${name}`),
  )
}

export const isStorable = (record: object): boolean =>
  !exceedsStorageBounds(record) && utf8Length(JSON.stringify(record)) <= LARGEST_RECORD

/** Leaves out members without a value, and turns sets into lists. */
export function storable(value: unknown): unknown {
  if (Array.isArray(value) || value instanceof Set) return [...value].map(storable)
  if (!isRecord(value)) return value
  const members = Object.entries(value).filter(([, member]) => member !== undefined)
  return Object.fromEntries(members.map(([name, member]) => [name, storable(member)]))
}

function utf8Length(text: string): number {
  let length = 0
  for (const character of text) {
    const code = character.codePointAt(0) ?? 0
    length += code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4
  }
  return length
}
