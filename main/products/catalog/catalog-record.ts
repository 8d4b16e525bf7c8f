import { areTexts, isListOf, isRecord, isText } from '../../../shared/base/checks'
import { productIdFromSellerCode } from '../../../shared/products/seller-code'
import type { CatalogProgress, CatalogRow, ScannedProduct } from '../../market/products/catalog'

/** Products that are written at once. */
const PART = 5000

/** The products of a store by the supplier's code. */
export type CatalogItems = Map<string, CatalogRow[]>

export interface Catalog {
  /** When all products were last read anew. */
  builtAt: number
  /** When they were last compared with the marketplace. */
  reconciledAt: number
  items: CatalogItems
  /** The ids of all rows, once somebody has asked for them. Gone after a change. */
  ids?: ReadonlySet<string>
}

export type CatalogEdit =
  | { kind: 'add'; itemKey: string; row: CatalogRow }
  /** Everything under this code is gone. */
  | { kind: 'key'; itemKey: string }
  /** Products with one of these numbers are gone. */
  | { kind: 'ids'; ids: readonly string[] }

/** What an interrupted scan has left, and what has changed since it began. */
export interface Interrupted extends CatalogProgress {
  listedAt: number
  edits: CatalogEdit[]
}

/** Returns whether that changed anything. */
export function applyEdit(items: CatalogItems, edit: CatalogEdit): boolean {
  if (edit.kind === 'add') return addRow(items, edit.itemKey, edit.row)
  if (edit.kind === 'key') return items.delete(edit.itemKey)
  const gone = new Set(edit.ids)
  let changed = false
  for (const [itemKey, rows] of items) {
    const kept = rows.filter(({ id, channelNos }) => ![id, ...channelNos].some((number) => gone.has(number)))
    if (kept.length === rows.length) continue
    changed = true
    if (kept.length > 0) items.set(itemKey, kept)
    else items.delete(itemKey)
  }
  return changed
}

function addRow(items: CatalogItems, itemKey: string, row: CatalogRow): boolean {
  const rows = items.get(itemKey) ?? []
  const present = rows.findIndex(({ id }) => id === row.id)
  if (present === -1) items.set(itemKey, [...rows, row])
  else if (isSame(rows[present], row)) return false
  else items.set(itemKey, rows.with(present, row))
  return true
}

const isSame = (a: CatalogRow | undefined, b: CatalogRow) =>
  a?.name === b.name && a?.channelNos.join() === b.channelNos.join()

/** Takes in a product if we have registered it, and returns whether. Others carry other codes. */
export function addScanned(items: CatalogItems, { code, id, channelNos, name }: ScannedProduct): boolean {
  const itemKey = productIdFromSellerCode(code)
  if (itemKey === undefined) return false
  addRow(items, itemKey, name ? { id, channelNos, name } : { id, channelNos })
  return true
}

export function idsIn(items: CatalogItems): Set<string> {
  const ids = new Set<string>()
  for (const rows of items.values()) for (const { id } of rows) ids.add(id)
  return ids
}

/** The content of the file in parts, each of which takes a few milliseconds. */
export function* catalogText({ builtAt, reconciledAt, items }: Catalog): Generator<string> {
  const times = JSON.stringify({ version: 1, builtAt, reconciledAt })
  yield `${times.slice(0, -1)},"items":{`
  let part: string[] = []
  let first = true
  for (const [itemKey, rows] of items) {
    part.push(`${first ? '' : ','}${JSON.stringify(itemKey)}:${JSON.stringify(rows)}`)
    first = false
    if (part.length < PART) continue
    yield part.join('')
    part = []
  }
  yield `${part.join('')}}}`
}

export const interruptedFile = ({ listedAt, rows, unresolved, edits }: Interrupted) => ({
  version: 1,
  listedAt,
  rows,
  unresolved,
  ops: edits,
})

/** One wrong row makes the whole file worthless: a product that is missing from it would count as deleted. */
export function catalogIn(json: unknown): Catalog {
  const { version, builtAt, reconciledAt, items } = isRecord(json) ? json : {}
  if (version !== 1 || !isTime(builtAt) || !isTime(reconciledAt) || !isRecord(items)) {
    throw new Error('not a catalog')
  }
  const entries = Object.entries(items).map(([itemKey, rows]): [string, CatalogRow[]] => {
    if (!Array.isArray(rows) || !rows.every(isRow)) throw new Error('not a product')
    return [itemKey, rows]
  })
  return { builtAt, reconciledAt, items: new Map(entries) }
}

export function interruptedIn(json: unknown): Interrupted {
  const { version, listedAt, rows, unresolved, ops } = isRecord(json) ? json : {}
  const isValid =
    version === 1 &&
    isTime(listedAt) &&
    isListOf(isScanned)(rows) &&
    areTexts(unresolved) &&
    isListOf(isEdit)(ops)
  if (!isValid) throw new Error('not an interrupted scan')
  return { listedAt, rows, unresolved, edits: ops }
}

const isTime = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)
const isRow = (value: unknown): value is CatalogRow =>
  isRecord(value) &&
  isText(value.id) &&
  areTexts(value.channelNos) &&
  (value.name === undefined || isText(value.name))

const isScanned = (value: unknown): value is ScannedProduct =>
  isRow(value) && (!('code' in value) || isText(value.code))

const isEdit = (value: unknown): value is CatalogEdit => {
  if (!isRecord(value)) return false
  if (value.kind === 'ids') return areTexts(value.ids)
  return isText(value.itemKey) && (value.kind === 'key' || (value.kind === 'add' && isRow(value.row)))
}
