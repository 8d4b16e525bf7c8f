import { isRecord } from '../../shared/base/checks'
import { DAY } from '../../shared/base/time'
import { lineKey } from '../../shared/orders/order-view'
import { type OwnerclanLinkCacheEntry, parseCachedOwnerclanLinks } from '../../shared/ownerclan/link-cache'
import type { Clock } from '../base/clock'
import { readState, writeState } from '../base/state-file'
import { diag } from '../diagnostics/diag'

/** Longer than orders are shown. */
const RETENTION_MS = 45 * DAY

interface StoredEntry extends OwnerclanLinkCacheEntry {
  storeId: string
  productOrderNo: string
}

type Line = Pick<StoredEntry, 'storeId' | 'productOrderNo'>

/** Remembers purchases that will not change any more, so that the supplier is asked less. Losing it costs time only. */
export class OwnerclanLinkCache {
  readonly #entries = new Map<string, StoredEntry>()
  #dirty = false

  /** `file`: `ownerclan-link-cache.json` in the data folder. */
  constructor(private readonly deps: { file: string; clock: Pick<Clock, 'now'> }) {
    const reading = readState(deps.file, entriesIn)
    if (reading.state === 'read')
      for (const entry of reading.content) this.#entries.set(lineKey(entry), entry)
    else if (reading.state !== 'absent') {
      warn('CACHE_READ_FAILED', '오너클랜 연결 캐시를 읽지 못해 새로 조회합니다')
    }
  }

  readonly get = (line: Line): OwnerclanLinkCacheEntry | undefined => this.#entries.get(lineKey(line))

  /** Without an entry, the line's old one is deleted. */
  set({ storeId, productOrderNo }: Line, entry: OwnerclanLinkCacheEntry | undefined) {
    const key = lineKey({ storeId, productOrderNo })
    if (entry !== undefined) this.#entries.set(key, { storeId, productOrderNo, ...entry })
    else if (!this.#entries.delete(key)) return
    this.#dirty = true
  }

  /** Writes what has changed. After a failure, the next call tries again. */
  flush() {
    const oldest = this.deps.clock.now() - RETENTION_MS
    for (const [key, { at }] of this.#entries) {
      if (at < oldest) this.#dirty = this.#entries.delete(key)
    }
    if (!this.#dirty) return
    try {
      writeState(this.deps.file, [...this.#entries.values()])
      this.#dirty = false
    } catch {
      warn('CACHE_WRITE_FAILED', '오너클랜 연결 캐시를 저장하지 못했습니다')
    }
  }
}

function entriesIn(json: unknown): StoredEntry[] {
  if (!Array.isArray(json)) throw new Error('not a list')
  return json.flatMap((row: unknown) => {
    const entry = parseCachedOwnerclanLinks(row)
    if (entry === undefined || !isRecord(row)) return []
    const { storeId, productOrderNo } = row
    return typeof storeId === 'string' && typeof productOrderNo === 'string'
      ? [{ storeId, productOrderNo, ...entry }]
      : []
  })
}

const warn = (code: string, message: string) =>
  diag.log({ level: 'warn', area: 'ownerclan', operation: 'link-cache', code, message })
