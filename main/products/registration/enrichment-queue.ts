import { isIntegerBetween, isRecord } from '../../../shared/base/checks'
import type { ProductEnrichment } from '../../../shared/products/naver/enrichment'
import type { Clock } from '../../base/clock'
import { moveAside, readState, stateFileOf, writeState } from '../../base/state-file'
import { diag } from '../../diagnostics/diag'

export const MOST_TRIES = 5

/** A registered product that still waits for its search texts. */
export interface EnrichQueueItem {
  originProductNo: string
  enrichment: ProductEnrichment
  /** With the last try used up the product stays here, and nothing more is done. */
  tries: number
  /** It has been written; only its end is missing here. */
  enriched?: boolean
  lastError?: string
}

export const isPending = ({ tries }: EnrichQueueItem): boolean => tries < MOST_TRIES
export const isProductNo = (text: string): boolean => /^\d+$/.test(text)

interface EnrichmentQueueDeps {
  /** Keeps a file for each store. */
  folder: string
  clock: Pick<Clock, 'now'>
}

/** The products of each store that wait for their search texts, in a file that outlives the application. */
export class EnrichmentQueue {
  constructor(private readonly deps: EnrichmentQueueDeps) {}

  /** Throws when the file cannot be read now. */
  read(storeId: string): EnrichQueueItem[] {
    const file = stateFileOf(this.deps.folder, storeId)
    const reading = readState(file, itemsIn)
    if (reading.state === 'unreadable') throw reading.error
    if (reading.state === 'damaged') {
      moveAside(file, this.deps.clock.now())
      diag.log({
        level: 'warn',
        area: 'smartstore',
        operation: 'product-register',
        storeId,
        code: 'ENRICH_QUEUE_CORRUPT',
        message: '손상된 상품 보강 대기열을 보존했습니다',
      })
    }
    return reading.state === 'read' ? reading.content : []
  }

  save(storeId: string, items: readonly EnrichQueueItem[]) {
    writeState(stateFileOf(this.deps.folder, storeId), items)
  }
}

function itemsIn(json: unknown): EnrichQueueItem[] {
  if (!Array.isArray(json) || !json.every(isItem)) throw new Error('no list of products')
  return json
}

function isItem(value: unknown): value is EnrichQueueItem {
  if (!isRecord(value)) return false
  const { originProductNo, enrichment, tries } = value
  return (
    typeof originProductNo === 'string' &&
    isProductNo(originProductNo) &&
    isIntegerBetween(tries, 0, Number.MAX_SAFE_INTEGER) &&
    isRecord(enrichment) &&
    Array.isArray(enrichment.sellerTags) &&
    Array.isArray(enrichment.attributes)
  )
}
