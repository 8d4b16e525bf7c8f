import { areTexts, isRecord } from '../../shared/base/checks'
import { DAY } from '../../shared/base/time'
import { lineKey } from '../../shared/orders/order-view'
import { type OwnerclanLinkCacheEntry, parseCachedOwnerclanLinks } from '../../shared/ownerclan/link-cache'
import { liveLinks } from '../../shared/ownerclan/purchases'
import type { Clock } from '../base/clock'
import { readState, writeState } from '../base/state-file'
import { diag } from '../diagnostics/diag'

/** Longer than orders are shown. */
const RETENTION_MS = 45 * DAY

interface Line {
  storeId: string
  productOrderNo: string
}

type StoredEntry = Line & OwnerclanLinkCacheEntry

/** The numbers of all that was found for a line, whatever is still open about it. None for one that waits unbought. */
interface FoundPurchases extends Line {
  purchaseIds: readonly string[]
  at: number
}

/**
 * Remembers purchases that will not change any more, so that the supplier is asked less, and the numbers of all others, so
 * that nothing is bought again when its list lacks them after a restart.
 */
export class OwnerclanLinkCache {
  readonly #entries = new Map<string, StoredEntry>()
  readonly #found = new Map<string, FoundPurchases>()
  #dirty = false

  /** `file`: `ownerclan-link-cache.json` in the data folder. */
  constructor(private readonly deps: { file: string; clock: Pick<Clock, 'now'> }) {
    const reading = readState(deps.file, entriesIn)
    if (reading.state === 'read') {
      for (const entry of reading.content.entries) this.#entries.set(lineKey(entry), entry)
      for (const found of reading.content.found) this.#found.set(lineKey(found), found)
    } else if (reading.state !== 'absent') {
      warn('CACHE_READ_FAILED', '오너클랜 연결 캐시를 읽지 못해 새로 조회합니다')
    }
  }

  readonly get = (line: Line): OwnerclanLinkCacheEntry | undefined => this.#entries.get(lineKey(line))

  /**
   * The product order numbers that each purchase was made for, also of lines that are not listed any more. A store that was
   * added again has the same ones.
   */
  linesByPurchase(): ReadonlyMap<string, readonly string[]> {
    const lines = new Map<string, string[]>()
    for (const { productOrderNo, links } of this.#entries.values()) {
      for (const { purchaseId } of liveLinks(links)) {
        const known = lines.get(purchaseId)
        if (known === undefined) lines.set(purchaseId, [productOrderNo])
        else known.push(productOrderNo)
      }
    }
    return lines
  }

  /** Without an entry, the line's old one is deleted. */
  set({ storeId, productOrderNo }: Line, entry: OwnerclanLinkCacheEntry | undefined) {
    const key = lineKey({ storeId, productOrderNo })
    if (entry !== undefined) this.#entries.set(key, { storeId, productOrderNo, ...entry })
    else if (!this.#entries.delete(key)) return
    this.#dirty = true
  }

  /** Undefined when it is not known whether anything was bought. */
  readonly found = (line: Line): readonly string[] | undefined => this.#found.get(lineKey(line))?.purchaseIds

  setFound({ storeId, productOrderNo }: Line, purchaseIds: readonly string[] | undefined) {
    const key = lineKey({ storeId, productOrderNo })
    if (purchaseIds?.join() === this.#found.get(key)?.purchaseIds.join()) return
    if (purchaseIds === undefined) this.#found.delete(key)
    else this.#found.set(key, { storeId, productOrderNo, purchaseIds, at: this.deps.clock.now() })
    this.#dirty = true
  }

  /** Writes what has changed. After a failure, the next call tries again. */
  flush() {
    const oldest = this.deps.clock.now() - RETENTION_MS
    for (const rows of [this.#entries, this.#found]) {
      for (const [key, { at }] of rows) if (at < oldest) this.#dirty = rows.delete(key)
    }
    if (!this.#dirty) return
    try {
      writeState(this.deps.file, [...this.#entries.values(), ...this.#found.values()])
      this.#dirty = false
    } catch {
      warn('CACHE_WRITE_FAILED', '오너클랜 연결 캐시를 저장하지 못했습니다')
    }
  }
}

/** Both kinds stand in one list. */
function entriesIn(json: unknown) {
  if (!Array.isArray(json)) throw new Error('not a list')
  const entries: StoredEntry[] = []
  const found: FoundPurchases[] = []
  for (const row of json.filter(isRecord)) {
    const { storeId, productOrderNo, purchaseIds, at } = row
    if (typeof storeId !== 'string' || typeof productOrderNo !== 'string') continue
    const entry = parseCachedOwnerclanLinks(row)
    if (entry !== undefined) entries.push({ storeId, productOrderNo, ...entry })
    else if (areTexts(purchaseIds) && typeof at === 'number')
      found.push({ storeId, productOrderNo, purchaseIds, at })
  }
  return { entries, found }
}

const warn = (code: string, message: string) =>
  diag.log({ level: 'warn', area: 'ownerclan', operation: 'link-cache', code, message })
