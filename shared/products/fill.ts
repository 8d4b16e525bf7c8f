import { isIntegerBetween, isRecord } from '../base/checks'
import { entryOf, readPerStore } from '../stores/per-store'
import type { AppSettings, AutoFillSetting, PerStore } from '../account/settings-record'

/** Returns the valid settings only. Early versions saved just `true` or `false`. */
export const normalizeFillStores = (value: unknown): PerStore<AutoFillSetting> =>
  readPerStore(value, (entry) => {
    if (typeof entry === 'boolean') return { enabled: entry, mode: 'limit', count: 1000 }
    if (!isRecord(entry)) return undefined
    const { enabled, mode, count } = entry
    const valid =
      typeof enabled === 'boolean' &&
      (mode === 'limit' || mode === 'count') &&
      isIntegerBetween(count, 1, 100_000)
    return valid ? { enabled, mode, count } : undefined
  })

export interface AutoFillChange {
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

const isFilled = ({ autoFillStores }: AppSettings, storeId: string) =>
  entryOf(autoFillStores, storeId)?.enabled === true

const isPaused = ({ autoFillPaused }: AppSettings, storeId: string) =>
  entryOf(autoFillPaused, storeId) === true
