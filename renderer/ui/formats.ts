const twoDigits = (value: number) => String(value).padStart(2, '0')

/** Month, day and time of this computer's zone: 03-05 09:07. */
export function orderDate(time: number): string {
  const date = new Date(time)
  const day = `${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`
  return `${day} ${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`
}

/** Adding 0 turns -0 into 0. */
export const money = (value?: number | null): string =>
  value === undefined || value === null ? '—' : `${(value + 0).toLocaleString('ko-KR')}원`

/** Hour and minute of this computer's zone: 09:07. */
export const clockTime = (time: number): string => orderDate(time).slice(-5)

/** The day of this computer's zone: 2026-03-05. */
export function calendarDay(time: number): string {
  const date = new Date(time)
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`
}

/** With separators: 12,000. */
export const figure = (value?: number): string => value?.toLocaleString('ko-KR') ?? '—'
