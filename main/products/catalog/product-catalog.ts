import { rmSync } from 'node:fs'
import { DAY, HOUR } from '../../../shared/base/time'
import { productIdFromSellerCode, sellerCode } from '../../../shared/products/seller-code'
import type { Clock } from '../../base/clock'
import { CodedError } from '../../base/errors'
import { Emitter } from '../../base/events'
import { readState, stateFileOf, writeStateBytes } from '../../base/state-file'
import type {
  CatalogProgress,
  CatalogRow,
  CatalogScan,
  RegisteredProducts,
  ScannedProduct,
} from '../../market/products/catalog'
import type { DeleteProductRow } from '../../market/products/deletion'
import {
  addScanned,
  applyEdit,
  type Catalog,
  type CatalogEdit,
  catalogText,
  catalogIn,
  type CatalogItems,
  idsIn,
  type Interrupted,
  interruptedFile,
  interruptedIn,
} from './catalog-record'

/** From this age on a catalog is checked at any hour, and no longer proves that a product is missing. */
export const RECONCILE_OVERDUE_MS = 30 * HOUR
const LIST_FALLBACK_INTERVAL_MS = 7 * DAY
/** So long the marketplace's list may lack what was registered, and have what was deleted. */
const LIST_DELAY_MS = HOUR
/** What an older scan has found is no longer worth going on with. */
const PARTIAL_MAX_AGE_MS = DAY
/** Rows that are taken in at once, so that nothing else waits long. */
const SLICE = 5000

export interface CatalogChange {
  added: number
  removed: number
  total: number
  /** The scan goes on next time; this many products have no code yet. */
  pending?: number
  /** Missing from the scan, which does not prove that they are gone. */
  kept?: number
}

export interface ComparedCatalog {
  storeId: string
  /** There was no catalog before. */
  isFirst: boolean
  /** Products that did not come from this computer. */
  added: number
  /** Undefined where nobody can tell. */
  removed: number | undefined
  /** The names of products that have come from elsewhere, although the store has another one with the same code. */
  doubled: readonly string[]
}

interface ProductCatalogDeps {
  clock: Pick<Clock, 'now' | 'sleep'>
  folder: string
  scan: CatalogScan
  productsByNumber: (storeId: string, channelNos: readonly string[]) => Promise<readonly DeleteProductRow[]>
}

interface Found {
  items: CatalogItems
  ids: ReadonlySet<string>
  /** It does not prove that a missing product is gone. */
  additive: boolean
  /** Products that the list lacks, and the marketplace still sells. */
  unlisted: ReadonlySet<string>
}

/**
 * Knows which products of ours each store sells, without asking the marketplace. It is a copy: where it is missing,
 * callers ask there. What is registered or deleted while the marketplace is read is done again on the result.
 */
export class ProductCatalog implements RegisteredProducts {
  readonly #catalogs = new Map<string, Catalog | undefined>()
  readonly #interrupted = new Map<string, Interrupted | undefined>()
  /** What has changed since shortly before the store's scan began, which may have been in an earlier run. */
  readonly #journals = new Map<string, CatalogEdit[]>()
  /** What was registered and deleted lately. */
  readonly #recent = new Map<string, { at: number; edit: CatalogEdit }[]>()
  readonly #reading = new Set<string>()
  /** Stores whose catalog has changed since its writing began. */
  readonly #unsaved = new Set<string>()
  readonly #writes = new Map<string, Promise<void>>()

  readonly #added = new Emitter<{ storeId: string; itemKey: string; sentAt?: number }>()
  /** A marketplace has accepted a new product, or had got one from another computer. */
  readonly onAdded = this.#added.on
  readonly #compared = new Emitter<ComparedCatalog>()
  /** A catalog was compared with its marketplace, or built. */
  readonly onCompared = this.#compared.on

  constructor(private readonly deps: ProductCatalogDeps) {}

  readonly isBuilt = (storeId: string): boolean => this.#load(storeId) !== undefined

  readonly reconciledAt = (storeId: string): number | undefined => this.#load(storeId)?.reconciledAt

  readonly count = (storeId: string): number | undefined => this.productIds(storeId)?.size

  readonly productIds = (storeId: string): ReadonlySet<string> | undefined => {
    const catalog = this.#load(storeId)
    return catalog && (catalog.ids ??= idsIn(catalog.items))
  }

  readonly itemKeys = (storeId: string): string[] | undefined => {
    const catalog = this.#load(storeId)
    return catalog && [...catalog.items.keys()]
  }

  readonly lookup = (storeId: string, itemKey: string): readonly CatalogRow[] | 'absent' | undefined => {
    const catalog = this.#load(storeId)
    if (catalog === undefined) return undefined
    const rows = catalog.items.get(itemKey) ?? []
    return rows.length > 0 ? rows : 'absent'
  }

  readonly isAbsent = (storeId: string, itemKey: string): boolean => {
    const age = this.deps.clock.now() - (this.reconciledAt(storeId) ?? 0)
    return age >= 0 && age < RECONCILE_OVERDUE_MS && this.lookup(storeId, itemKey) === 'absent'
  }

  readonly add = (storeId: string, itemKey: string, row: CatalogRow, sentAt?: number) => {
    this.#edit(storeId, { kind: 'add', itemKey, row })
    this.#added.emit({ storeId, itemKey, sentAt })
  }

  readonly removeIds = (storeId: string, ids: readonly string[]) => {
    if (ids.length > 0) this.#edit(storeId, { kind: 'ids', ids })
  }

  readonly removeKey = (storeId: string, itemKey: string) => this.#edit(storeId, { kind: 'key', itemKey })

  /** Reads all products anew. When that fails, the catalog stays as it was. */
  readonly build = (storeId: string): Promise<CatalogChange> =>
    this.#read(storeId, (found) => this.#replace(storeId, found))

  /** Compares the catalog with the marketplace: adds what is new there, and removes what is gone. */
  readonly reconcile = (storeId: string): Promise<CatalogChange> =>
    this.#read(storeId, (found, itemKeys) => {
      const catalog = this.#load(storeId)
      return catalog ? this.#compare(catalog, found, itemKeys) : this.#replace(storeId, found)
    })

  #replace(storeId: string, { items, ids }: Found): CatalogChange {
    const before = this.productIds(storeId) ?? new Set<string>()
    const removed = missingIn(ids, before).size
    const now = this.deps.clock.now()
    this.#catalogs.set(storeId, { builtAt: now, reconciledAt: now, items, ids })
    return { added: ids.size - (before.size - removed), removed, total: ids.size }
  }

  /** Adds the codes of new products to `itemKeys`. */
  #compare(
    catalog: Catalog,
    { items, ids, additive, unlisted }: Found,
    itemKeys: Set<string>,
  ): CatalogChange {
    const current = catalog.ids ?? idsIn(catalog.items)
    const added = missingIn(current, ids)
    const gone = missingIn(ids, missingIn(unlisted, current))
    catalog.reconciledAt = this.deps.clock.now()
    delete catalog.ids
    if (added.size > 0) {
      for (const [itemKey, rows] of items) {
        for (const row of rows.filter(({ id }) => added.has(id))) {
          applyEdit(catalog.items, { kind: 'add', itemKey, row })
          itemKeys.add(itemKey)
        }
      }
    }
    if (additive) {
      const kept = gone.size > 0 && { kept: gone.size }
      return { added: added.size, removed: 0, total: current.size + added.size, ...kept }
    }
    if (gone.size > 0) applyEdit(catalog.items, { kind: 'ids', ids: [...gone] })
    return { added: added.size, removed: gone.size, total: current.size + added.size - gone.size }
  }

  /**
   * `take` gets the result in the same moment in which the changes made meanwhile have been done on it. It adds the codes
   * of products that have come from elsewhere to `itemKeys`.
   */
  async #read(
    storeId: string,
    take: (found: Found, itemKeys: Set<string>) => CatalogChange,
  ): Promise<CatalogChange> {
    if (this.#reading.has(storeId)) throw new Error('이 스토어의 상품 목록을 이미 읽고 있습니다')
    this.#reading.add(storeId)
    try {
      const { rows, unresolved, additive = false } = await this.#scan(storeId)
      if (unresolved.length > 0) {
        const total = this.count(storeId) ?? rows.length
        return { added: 0, removed: 0, total, pending: unresolved.length }
      }
      const items: CatalogItems = new Map()
      let ids = new Set<string>()
      for (let first = 0; first < rows.length; first += SLICE) {
        for (const row of rows.slice(first, first + SLICE)) if (addScanned(items, row)) ids.add(row.id)
        await this.#pause()
      }
      const editAgain = () => {
        const edits = this.#journals.get(storeId) ?? []
        for (const edit of edits) applyEdit(items, edit)
        if (edits.length > 0) ids = idsIn(items)
      }
      editAgain()
      const reading = { rows, ids, known: this.productIds(storeId) }
      const unlisted = additive ? new Set<string>() : await this.#stillSold(storeId, reading)
      // So that nothing is left to do in the moment that counts.
      this.productIds(storeId)
      await this.#pause()
      editAgain()
      const itemKeys = new Set<string>()
      const isFirst = this.#load(storeId) === undefined
      const change = take({ items, ids, additive, unlisted }, itemKeys)
      this.#forgetInterrupted(storeId)
      const doubled: string[] = []
      // Before the catalog is saved: if the application ends now, the next check finds them again.
      for (const itemKey of itemKeys) {
        const rows = items.get(itemKey) ?? []
        const others = rows.filter(({ id }) => !reading.known?.has(id))
        if (rows.length > 1) doubled.push(others[0]?.name ?? sellerCode(itemKey))
        // A person may have copied one that we know, to sell it in another way. The supplier's next notice finds both.
        if (others.length === rows.length) this.#added.emit({ storeId, itemKey })
        await this.#pause()
      }
      await this.#save(storeId)
      const { added, removed } = change
      this.#compared.emit({ storeId, isFirst, added, removed: additive ? undefined : removed, doubled })
      return change
    } finally {
      if (this.#interrupted.get(storeId) === undefined) this.#journals.delete(storeId)
      this.#reading.delete(storeId)
    }
  }

  /**
   * Returns the products that the list lacks although they are still sold under a code of ours: what is sold out at the
   * supplier would stay on sale. Rejects when it lacks many.
   */
  async #stillSold(storeId: string, reading: Reading): Promise<ReadonlySet<string>> {
    const { ids, areMany } = suspectsIn(reading)
    if (ids.length === 0) return new Set()
    const found = await this.deps.productsByNumber(storeId, ids)
    const sold = found.filter(
      ({ status, sellerManagementCode }) =>
        ['SALE', 'OUTOFSTOCK'].includes(status) &&
        productIdFromSellerCode(sellerManagementCode) !== undefined,
    )
    if (!areMany || sold.length === 0)
      return new Set(sold.flatMap(({ id, channelNos }) => [id, ...channelNos]))
    const message = `읽은 목록에 없는 상품 ${ids.length}개를 센터에서 찾아 보니 ${sold.length}개가 그대로 있습니다. 목록 형식이 바뀌었을 수 있습니다.`
    throw new CodedError('CATALOG_DOUBTFUL', message, { cls: 'drift' })
  }

  async #scan(storeId: string): Promise<CatalogProgress> {
    const { clock, scan } = this.deps
    const last = this.#loadInterrupted(storeId)
    const isOld = last !== undefined && clock.now() - last.listedAt > PARTIAL_MAX_AGE_MS
    if (isOld) this.#forgetInterrupted(storeId)
    const left = isOld ? undefined : last
    const edits = this.#journals.get(storeId) ?? this.#recentEdits(storeId).map(({ edit }) => edit)
    this.#journals.set(storeId, edits)
    const listedAt = left?.listedAt ?? clock.now()
    const checkpoint = ({ rows, unresolved }: CatalogProgress) =>
      this.#saveInterrupted(storeId, { listedAt, rows, unresolved, edits })
    const catalog = this.#load(storeId)
    const found = await scan(storeId, {
      // Not every scan needs them, and a large store has many.
      get known() {
        return codesIn(catalog, last)
      },
      ...(left && { resume: { rows: left.rows, unresolved: left.unresolved } }),
      checkpoint,
      listFallback: catalog === undefined || clock.now() - catalog.reconciledAt >= LIST_FALLBACK_INTERVAL_MS,
    })
    if (Array.isArray(found)) return { rows: found, unresolved: [] }
    if (found.unresolved.length > 0) checkpoint(found)
    return found
  }

  /** A large store keeps this process busy for a while. Everything else gets its turn here. */
  #pause() {
    return this.deps.clock.sleep(0)
  }

  #recentEdits(storeId: string) {
    const since = this.deps.clock.now() - LIST_DELAY_MS
    return (this.#recent.get(storeId) ?? []).filter(({ at }) => at > since)
  }

  #edit(storeId: string, edit: CatalogEdit) {
    // A search that has found nothing is no better than the next list.
    if (edit.kind !== 'key') {
      this.#recent.set(storeId, [...this.#recentEdits(storeId), { at: this.deps.clock.now(), edit }])
    }
    // Its changes must be known before another one is added.
    const left = this.#loadInterrupted(storeId)
    this.#journals.get(storeId)?.push(edit)
    if (left) this.#saveInterrupted(storeId, left)
    const catalog = this.#load(storeId)
    if (catalog === undefined || !applyEdit(catalog.items, edit)) return
    delete catalog.ids
    // Until the new file is there, none must be: a product that the old one misses would count as deleted.
    remove(this.#file(storeId))
    void this.#save(storeId)
  }

  #load(storeId: string): Catalog | undefined {
    if (!this.#catalogs.has(storeId)) {
      const reading = readState(this.#file(storeId), catalogIn)
      this.#catalogs.set(storeId, reading.state === 'read' ? reading.content : undefined)
    }
    return this.#catalogs.get(storeId)
  }

  /** Writes the catalog soon, once for all changes of the moment: products come and go by the hundred. */
  #save(storeId: string): Promise<void> {
    this.#unsaved.add(storeId)
    const write = this.#writes.get(storeId) ?? this.#write(storeId)
    this.#writes.set(storeId, write)
    return write
  }

  /** Takes several steps, because a catalog may be large. A change on the way makes it begin again. */
  async #write(storeId: string) {
    while (this.#unsaved.has(storeId)) {
      await this.#pause()
      this.#unsaved.delete(storeId)
      const catalog = this.#catalogs.get(storeId)
      if (catalog === undefined) break
      const parts: Buffer[] = []
      for (const part of catalogText(catalog)) {
        parts.push(Buffer.from(part))
        await this.#pause()
        if (this.#unsaved.has(storeId)) break
      }
      if (!this.#unsaved.has(storeId)) writeOrForget(this.#file(storeId), Buffer.concat(parts))
    }
    this.#writes.delete(storeId)
  }

  #loadInterrupted(storeId: string): Interrupted | undefined {
    if (!this.#interrupted.has(storeId)) {
      const reading = readState(this.#partialFile(storeId), interruptedIn)
      const left = reading.state === 'read' ? reading.content : undefined
      this.#interrupted.set(storeId, left)
      if (left && !this.#journals.has(storeId)) this.#journals.set(storeId, left.edits)
    }
    return this.#interrupted.get(storeId)
  }

  #saveInterrupted(storeId: string, left: Interrupted) {
    this.#interrupted.set(storeId, left)
    writeOrForget(this.#partialFile(storeId), JSON.stringify(interruptedFile(left)))
  }

  #forgetInterrupted(storeId: string) {
    this.#interrupted.set(storeId, undefined)
    this.#journals.delete(storeId)
    remove(this.#partialFile(storeId))
  }

  #file(storeId: string) {
    return stateFileOf(this.deps.folder, storeId)
  }

  #partialFile(storeId: string) {
    return stateFileOf(this.deps.folder, storeId, '.partial.json')
  }
}

/**
 * What can't be written must not be read in the next run either: the old file misses products, and those would count as
 * deleted.
 */
function writeOrForget(file: string, content: string | Uint8Array) {
  try {
    writeStateBytes(file, content)
  } catch {
    remove(file)
  }
}

function remove(file: string) {
  try {
    rmSync(file, { force: true })
  } catch {
    // Nothing more can be done about it.
  }
}

/** From this share on, products that are missing at once are looked for before they are taken for gone. */
const DOUBTFUL_SHARE = 0.1
const MOST_SUSPECTS = 20

interface Reading {
  rows: readonly ScannedProduct[]
  /** The rows with a code of ours. */
  ids: ReadonlySet<string>
  known: ReadonlySet<string> | undefined
}

/**
 * Returns the products to look for: a few that a list lacks, and some of many. `areMany`: so many are missing that the list
 * may have changed, or none has a code of ours.
 */
function suspectsIn({ rows, ids, known = new Set() }: Reading): { ids: string[]; areMany: boolean } {
  const gone = [...missingIn(ids, known)]
  const isShare = gone.length > 0 && gone.length >= known.size * DOUBTFUL_SHARE
  const areMany = isShare || ids.size === 0
  if (!areMany) return { ids: gone.length <= MOST_SUSPECTS ? gone : [], areMany }
  const suspects = isShare ? gone : rows.map(({ id }) => id)
  // From all over the list: a file may be cut off.
  const step = Math.max(1, Math.ceil(suspects.length / MOST_SUSPECTS))
  return { ids: suspects.filter((_, index) => index % step === 0), areMany }
}

/** Those of `ids` that are not in `present`. */
function missingIn(present: ReadonlySet<string>, ids: ReadonlySet<string>): Set<string> {
  const missing = new Set<string>()
  for (const id of ids) if (!present.has(id)) missing.add(id)
  return missing
}

/** Codes don't change, so those of an old scan still hold. Reading all of a large store anew would never end. */
function codesIn(catalog: Catalog | undefined, last: Interrupted | undefined): Map<string, string> {
  const codes = new Map<string, string>()
  for (const { id, code } of last?.rows ?? []) if (code) codes.set(id, code)
  for (const [itemKey, rows] of catalog?.items ?? []) {
    for (const { id } of rows) codes.set(id, sellerCode(itemKey))
  }
  return codes
}
