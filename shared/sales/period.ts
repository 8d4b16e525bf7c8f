import { DAY, koreanDay } from '../base/time'

/** Korean days as in 2026-01-05, both included. They compare as texts. */
export interface SalesPeriod {
  from: string
  to: string
}

/** What somebody asks for: a month, or the last days, or two dates. */
export interface SalesPeriodInput {
  /** 2026-01, or only its number for the latest one. */
  month?: string
  days?: number
  from?: string
  to?: string
}

const MAX_SALES_DAYS = 365

export const addDays = (date: string, days: number): string =>
  new Date(Date.parse(date) + days * DAY).toISOString().slice(0, 10)

const daysBetween = (from: string, to: string): number =>
  Math.round((Date.parse(to) - Date.parse(from)) / DAY) + 1

function isDate(text: string): boolean {
  if (!/^\d{4}-\d{2}-\d{2}$/.test(text)) return false
  const time = Date.parse(text)
  // Some engines take February 30 for a day in March.
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(text)
}

/** Returns the days that are meant, none of them in the future. Throws an error with a message for the seller. */
export function resolveSalesPeriod(input: SalesPeriodInput, now: number): SalesPeriod {
  const today = koreanDay(now)
  const { from, to } = wantedPeriod(input, today)
  if (from > today) throw new Error(`오늘(${today}) 이후 기간은 조회할 수 없습니다.`)
  const period = { from, to: to > today ? today : to }
  if (period.from > period.to) throw new Error('시작일이 종료일보다 늦습니다.')
  if (daysBetween(period.from, period.to) > MAX_SALES_DAYS) {
    throw new Error('한 번에 최대 365일까지 조회할 수 있습니다. 기간을 나눠 조회하세요.')
  }
  return period
}

function wantedPeriod({ month, days, from, to }: SalesPeriodInput, today: string): SalesPeriod {
  if (month !== undefined) return monthOf(month.trim(), today)
  if (days !== undefined || (from === undefined && to === undefined)) {
    const count = days ?? 30
    if (!Number.isInteger(count) || count < 1 || count > MAX_SALES_DAYS) {
      throw new Error('days 는 1~365 사이 정수여야 합니다.')
    }
    return { from: addDays(today, -count), to: addDays(today, -1) }
  }
  const period = { from: from ?? to ?? today, to: to ?? today }
  if (!isDate(period.from) || !isDate(period.to)) throw new Error('날짜는 YYYY-MM-DD 형식이어야 합니다.')
  return period
}

function monthOf(text: string, today: string): SalesPeriod {
  let month = text
  if (/^\d{1,2}$/.test(text)) {
    const number = text.padStart(2, '0')
    const year = Number(today.slice(0, 4)) - (number > today.slice(5, 7) ? 1 : 0)
    month = `${year}-${number}`
  }
  const from = `${month}-01`
  if (!isDate(from)) throw new Error('month 는 YYYY-MM 또는 1~12 형식이어야 합니다.')
  const nextMonth = `${addDays(from, 31).slice(0, 7)}-01`
  return { from, to: addDays(nextMonth, -1) }
}

/** Cuts a period into parts for a service that answers only so many days at once. */
export function splitPeriod({ from, to }: SalesPeriod, maxDays = 31): SalesPeriod[] {
  const parts: SalesPeriod[] = []
  for (let start = from; start <= to; start = addDays(start, maxDays)) {
    const end = addDays(start, maxDays - 1)
    parts.push({ from: start, to: end < to ? end : to })
  }
  return parts
}
