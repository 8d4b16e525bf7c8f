import { isIntegerBetween, isRecord } from '../base/checks'
import { readPerStore } from '../stores/per-store'
import type { PerStore, RotateSetting } from '../account/settings-record'

/** Returns the valid settings only. */
export const normalizeRotateStores = (value: unknown): PerStore<RotateSetting> =>
  readPerStore(value, (entry) => {
    if (!isRecord(entry)) return undefined
    const { enabled, intervalDays, count } = entry
    const valid =
      typeof enabled === 'boolean' && isIntegerBetween(intervalDays, 1, 30) && isIntegerBetween(count, 1, 500)
    return valid ? { enabled, intervalDays, count } : undefined
  })
