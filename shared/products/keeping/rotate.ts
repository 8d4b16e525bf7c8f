import { isIntegerBetween, isRecord } from '../../base/checks'
import { DAY, HOUR, MINUTE } from '../../base/time'
import { readPerStore } from '../../stores/per-store'
import type { PerStore, RotateSetting } from '../../account/settings-record'

/** Returns the valid settings only. */
export const normalizeRotateStores = (value: unknown): PerStore<RotateSetting> =>
  readPerStore(value, (entry) => {
    if (!isRecord(entry)) return undefined
    const { enabled, intervalDays, count } = entry
    const valid =
      typeof enabled === 'boolean' && isIntegerBetween(intervalDays, 1, 30) && isIntegerBetween(count, 1, 500)
    return valid ? { enabled, intervalDays, count } : undefined
  })

export const DEFAULT_ROTATE = { intervalDays: 5, count: 50 } as const

/** In the small hours, by the clock of the computer. */
const START_HOUR = 2
const END_HOUR = 6
/** Nobody has touched the computer for as long. */
const IDLE_SECONDS = (15 * MINUTE) / 1000
/** The hours of a night. Without them a run would move later each time, until it missed its night. */
const GRACE_MS = 6 * HOUR

const dueAt = ({ intervalDays }: RotateSetting, lastRunAt: number) =>
  lastRunAt + intervalDays * DAY - GRACE_MS

/** Whether a run may begin at this time. */
export function isRotationHour(now: number): boolean {
  const hour = new Date(now).getHours()
  return hour >= START_HOUR && hour < END_HOUR
}

interface RotationMoment {
  now: number
  idleSeconds: number
  setting: RotateSetting | undefined
  lastRunAt?: number
}

/** Whether the store's oldest products are to be exchanged now. */
export function rotationDue({ now, idleSeconds, setting, lastRunAt }: RotationMoment): boolean {
  return (
    setting?.enabled === true &&
    isRotationHour(now) &&
    idleSeconds >= IDLE_SECONDS &&
    (lastRunAt === undefined || now >= dueAt(setting, lastRunAt))
  )
}

/** When the night begins in which the next run may take place. It may have begun already. */
export function nextRotationAt(now: number, setting: RotateSetting, lastRunAt?: number): number {
  const night = new Date(lastRunAt === undefined ? now : Math.max(now, dueAt(setting, lastRunAt)))
  if (night.getHours() >= END_HOUR) night.setDate(night.getDate() + 1)
  return night.setHours(START_HOUR, 0, 0, 0)
}
