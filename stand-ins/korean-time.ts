import { HOUR } from '../shared/base/time'

/** `2026-11-12T10:20:30.000` in Korean time. */
const clockText = (time: number) => new Date(time + 9 * HOUR).toISOString().slice(0, -1)

export const koreanDay = (time: number) => clockText(time).slice(0, 10)

export const koreanTimestamp = (time: number) => `${clockText(time)}+09:00`

/** `2026.11.12 10:20:30` */
export const dottedTime = (time: number) =>
  clockText(time).slice(0, 19).replaceAll('-', '.').replace('T', ' ')
