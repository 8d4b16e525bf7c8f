/* Durations in milliseconds. */

export const SECOND = 1000
export const MINUTE = 60 * SECOND
export const HOUR = 60 * MINUTE
export const DAY = 24 * HOUR

/** The day in Korea, as in 2026-01-05, wherever this computer is. */
export const koreanDay = (time: number): string => new Date(time + 9 * HOUR).toISOString().slice(0, 10)

/** The time of day at this computer, as in 09:05. */
export function clockTime(time: number): string {
  const date = new Date(time)
  return [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':')
}

/** When the next day begins in Korea. */
export const nextKoreanDay = (time: number): number =>
  Math.floor((time + 9 * HOUR) / DAY + 1) * DAY - 9 * HOUR
