import { isRecord } from '../../../shared/base/checks'
import { DAY, HOUR, koreanDay, MINUTE } from '../../../shared/base/time'
import { POPULAR_KEEP, VISIT_DAYS } from '../../../shared/products/keeping/deletion-choices'
import type { Clock } from '../../base/clock'
import { codeOf, CodedError, messageOf } from '../../base/errors'
import { readState, stateFileOf, writeState } from '../../base/state-file'
import { classifyError } from '../../diagnostics/classify'
import type { DeletePort } from '../../market/products/deletion'

const WINDOW_DAYS = 60
/** From this time on the center knows all visits of the day before. */
const REPORT_READY = 9 * HOUR + 30 * MINUTE

/** The days whose visits count, the newest first. */
export function visitWindows(now: number): { startDate: string; endDate: string }[] {
  const lastDay = now - REPORT_READY - DAY
  const days = (back: number) => koreanDay(lastDay - back * DAY)
  return Array.from({ length: VISIT_DAYS / WINDOW_DAYS }, (_, index) => ({
    startDate: days((index + 1) * WINDOW_DAYS - 1),
    endDate: days(index * WINDOW_DAYS),
  }))
}

interface Popular {
  accountId: string
  endDate: string
  products: string[]
}

/** Knows which products of a store people look at most. They are kept although they have not sold. */
export class PopularProducts {
  constructor(private readonly deps: { clock: Pick<Clock, 'now'>; folder: string }) {}

  /** Returns their channel numbers. Asks once a day. Call it in a step of the store's center. */
  async load(
    storeId: string,
    { visits }: Pick<DeletePort, 'visits'>,
    accountId: string,
  ): Promise<ReadonlySet<string>> {
    if (visits === undefined) return new Set()
    const windows = visitWindows(this.deps.clock.now())
    const endDate = windows[0]?.endDate ?? ''
    const file = stateFileOf(this.deps.folder, storeId)
    const reading = readState(file, popularIn)
    const kept = reading.state === 'read' ? reading.content : undefined
    if (kept?.accountId === accountId && kept.endDate === endDate) return new Set(kept.products)
    const products = await mostVisited(visits, windows)
    try {
      writeState(file, { version: 1, accountId, endDate, products })
    } catch {
      // They are only read again next time.
    }
    return new Set(products)
  }
}

async function mostVisited(
  visits: NonNullable<DeletePort['visits']>,
  windows: ReturnType<typeof visitWindows>,
): Promise<string[]> {
  const totals = new Map<string, number>()
  for (const window of windows) {
    for (const row of await visits(window).catch(explain)) {
      if (row.visits > 0) {
        totals.set(row.channelProductNo, (totals.get(row.channelProductNo) ?? 0) + row.visits)
      }
    }
  }
  return [...totals]
    .toSorted(([a, visitsOfA], [b, visitsOfB]) => visitsOfB - visitsOfA || (a < b ? -1 : 1))
    .slice(0, POPULAR_KEEP)
    .map(([channelProductNo]) => channelProductNo)
}

function explain(error: unknown): never {
  if (codeOf(error) === 'CONTRACT_CHANGED') throw error
  const message = `노출 상위 상품(방문 분석)을 확인하지 못해 삭제하지 않았습니다: ${messageOf(error)}`
  throw new CodedError('VISITS_UNKNOWN', message, { cls: classifyError(error), cause: error })
}

function popularIn(json: unknown): Popular {
  const { version, accountId, endDate, products } = isRecord(json) ? json : {}
  const valid =
    version === 1 && typeof accountId === 'string' && typeof endDate === 'string' && Array.isArray(products)
  if (!valid || !products.every(isNumber)) throw new Error('not a list of popular products')
  return { accountId, endDate, products }
}

const isNumber = (value: unknown): value is string => typeof value === 'string' && /^\d+$/.test(value)
