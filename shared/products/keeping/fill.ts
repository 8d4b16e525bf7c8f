import { isIntegerBetween, isRecord } from '../../base/checks'
import { entryOf, readPerStore } from '../../stores/per-store'
import type { AppSettings, AutoFillSetting, PerStore } from '../../account/settings-record'
import type { MarketplaceType } from '../../market/marketplace'

const AUTO_FILL_MAX_COUNT = 100_000

/** The most products that a store may be filled up to. 11st itself allows no more on sale. */
const mostProducts: Readonly<Record<MarketplaceType, number>> = {
  naver: AUTO_FILL_MAX_COUNT,
  toss: 10_000,
  st11: 5000,
}
export const autoFillMaxCount = (market: MarketplaceType): number => mostProducts[market]

/** `limit` fills a store as far as its marketplace allows. */
export const DEFAULT_FILL = { mode: 'limit', count: 1000 } as const

/** Returns the valid settings only. Just `true` or `false` stands for the usual amount. */
export const normalizeFillStores = (value: unknown): PerStore<AutoFillSetting> =>
  readPerStore(value, (entry) => {
    if (typeof entry === 'boolean') return { enabled: entry, ...DEFAULT_FILL }
    if (!isRecord(entry)) return undefined
    const { enabled, mode, count } = entry
    const valid =
      typeof enabled === 'boolean' &&
      (mode === 'limit' || mode === 'count') &&
      isIntegerBetween(count, 1, AUTO_FILL_MAX_COUNT)
    return valid ? { enabled, mode, count } : undefined
  })

/** How many products are still to be registered. `limitRoom`: how many the marketplace allows, where it says so. */
export function autoFillRoom(
  { mode, count }: Pick<AutoFillSetting, 'mode' | 'count'>,
  current: number,
  limitRoom?: number,
): number {
  const toTarget = Math.max(0, count - current)
  if (limitRoom === undefined) return toTarget
  return mode === 'limit' ? limitRoom : Math.min(limitRoom, toTarget)
}

interface AutoFillChange {
  storeId: string
  message: string
}

/**
 * Describes for the log in which stores automatic filling was switched or paused, so that it can be found out later.
 */
export function describeAutoFillChanges(before: AppSettings, after: AppSettings): AutoFillChange[] {
  const maps = [before.autoFillStores, after.autoFillStores, before.autoFillPaused, after.autoFillPaused]
  const storeIds = new Set(maps.flatMap((map) => Object.keys(map ?? {})))
  return [...storeIds].flatMap((storeId) => {
    const parts: string[] = []
    const enabled = isFilled(after, storeId)
    if (enabled !== isFilled(before, storeId)) parts.push(enabled ? '자동 채우기 켬' : '자동 채우기 끔')
    const paused = isPaused(after, storeId)
    if (paused !== isPaused(before, storeId)) parts.push(paused ? '일시 중지' : '일시 중지 풀림')
    return parts.length > 0 ? [{ storeId, message: parts.join(' · ') }] : []
  })
}

export const isFilled = ({ autoFillStores }: AppSettings, storeId: string): boolean =>
  entryOf(autoFillStores, storeId)?.enabled === true

/** Nothing is registered or exchanged by itself in the store, whatever is switched on. */
export const isPaused = ({ autoFillPaused }: AppSettings, storeId: string): boolean =>
  entryOf(autoFillPaused, storeId) === true
