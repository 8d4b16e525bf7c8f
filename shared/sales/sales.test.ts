/*
 * Follows sales from a requested period to the finished view: which days an input means, how a
 * long period is split, how marketplace answers become figures, and how stores are summed and
 * found by a text. The time is fixed in `now`, so the expected days don't depend on when the tests
 * run. Marketplace answers are built by small helpers, and no request is sent.
 */
import { expect, test } from 'vitest'
import { naverSalesFigures, tossOrderCount, tossSalesFigures } from './figures'
import { resolveSalesPeriod, type SalesPeriodInput, splitPeriod } from './period'
import { buildSalesView, selectSalesStores, type StoreSalesResult } from './view'

/** Already March 15 in Korea. */
const now = Date.UTC(2026, 2, 14, 23, 30)

// Today is 2026-03-15 in these rows. Month 7 comes after 03, so it means last year's July, and a
// month wins over days. An empty input gives the 30 days that end yesterday. 2025-03-16 to today
// is exactly 365 days, so a start one day earlier is refused.
test.each<[SalesPeriodInput, string]>([
  [{ month: '7' }, '2025-07-01 2025-07-31'],
  [{ month: '3', days: 5 }, '2026-03-01 2026-03-15'],
  [{ month: ' 2026-02 ' }, '2026-02-01 2026-02-28'],
  [{ month: '13' }, 'month 는 YYYY-MM 또는 1~12 형식이어야 합니다.'],
  [{ month: '2026-3' }, 'month 는 YYYY-MM 또는 1~12 형식이어야 합니다.'],
  [{}, '2026-02-13 2026-03-14'],
  [{ days: 1.5 }, 'days 는 1~365 사이 정수여야 합니다.'],
  [{ days: 366 }, 'days 는 1~365 사이 정수여야 합니다.'],
  [{ from: '2026-01-01' }, '2026-01-01 2026-03-15'],
  [{ to: '2026-01-31' }, '2026-01-31 2026-01-31'],
  [{ from: '2026-02-30' }, '날짜는 YYYY-MM-DD 형식이어야 합니다.'],
  [{ from: '2026-03-16' }, '오늘(2026-03-15) 이후 기간은 조회할 수 없습니다.'],
  [{ from: '2026-03-02', to: '2026-03-01' }, '시작일이 종료일보다 늦습니다.'],
  [{ from: '2025-03-16', to: '2027-01-01' }, '2025-03-16 2026-03-15'],
  [{ from: '2025-03-15' }, '한 번에 최대 365일까지 조회할 수 있습니다. 기간을 나눠 조회하세요.'],
])('the period of %j is %s', (input, expected) => {
  // This is a function because toThrow has to make the call itself. The joined text relies on
  // `from` coming before `to` in the returned object.
  const period = () => Object.values(resolveSalesPeriod(input, now)).join(' ')
  if (/^\d/.test(expected) && !expected.includes('형식')) expect(period()).toBe(expected)
  else expect(period).toThrow(expected)
})

test('a year is read in parts that cover each day once', () => {
  // 365 days are 11 parts of 31 days, which is 341, and a last part of 24 days that starts on
  // 2026-02-20.
  const parts = splitPeriod({ from: '2025-03-16', to: '2026-03-15' })
  expect(parts).toHaveLength(12)
  expect(parts[0]).toEqual({ from: '2025-03-16', to: '2025-04-15' })
  expect(parts.at(-1)).toEqual({ from: '2026-02-20', to: '2026-03-15' })
})

const whole = { salesAmount: '1200', refundAmount: '200.5', netSalesAmount: '999.5', payCount: '3' }
const row = (category1Id: unknown, more = {}) => ({ dimension: { category1Id }, ...more })

// A text as the expected value is part of the error message. The row for 50000000 has no amounts
// and still passes, because they are read from the ALL row alone.
test.each([
  [{ metrics: [] }, { salesAmount: 0, refundAmount: 0, netSalesAmount: 0, orderCount: 0 }],
  [
    { metrics: [row('50000000'), row('ALL', whole)] },
    { salesAmount: 1200, refundAmount: 200.5, netSalesAmount: 999.5, orderCount: 3 },
  ],
  [{ metrics: [row('50000000')] }, '(전체 행 없음)'],
  [{ metrics: [row('ALL', { ...whole, salesAmount: '12,300' })] }, '(salesAmount)'],
  [{ metrics: [row('ALL', whole), row(5)] }, '(metrics.1.dimension.category1Id)'],
  ['<html>', '네이버 판매분석 응답 형식이 바뀌었습니다 ().'],
])('the figures of %j', (reply, expected) => {
  if (typeof expected === 'string') expect(() => naverSalesFigures(reply)).toThrow(expected)
  else expect(naverSalesFigures(reply)).toEqual(expected)
})

const item = (gmv: number, orderCount: number) => ({ gmv, orderCount })
const page = (items: object[], nextCursor: string | null = null) => ({ items, paging: { nextCursor } })

// In the first case the item with 9 orders has no sales, so the count stays at 2 + 1. In the last
// one the pages do add up to 400, but the repeated cursor 'a' makes the result null.
test.each([
  ['sold items', 300, [page([item(200, 2)], 'a'), page([item(100, 1), item(0, 9)], 'b')], 3],
  ['nothing sold', 0, [page([item(0, 0)])], 0],
  ['a missing won', 301, [page([item(200, 2), item(100, 1)])], null],
  ['a page that repeats itself', 400, [page([item(200, 2)], 'a'), page([item(200, 2)], 'a')], null],
])('orders are counted when the items add up: %s', async (_, gmv, pages, count) => {
  expect(await tossOrderCount(gmv, async () => pages.shift())).toBe(count)
})

test('a store that failed is left out of the sum, and the notes say so', () => {
  const period = { from: '2026-03-01', to: '2026-03-14' }
  const figures = { ...tossSalesFigures({ gmv: 10, refundAmount: 1, enmv: 9 }), period }
  const results: StoreSalesResult[] = [
    {
      storeId: 't',
      title: 'My Store',
      marketplace: 'toss',
      ok: true,
      dataThrough: '2026-03-14T',
      ...figures,
    },
    { storeId: 'n', title: '달토끼', marketplace: 'naver', ok: false, error: '로그인' },
  ]
  const { totals, notes } = buildSalesView(period, results, now)
  expect(totals).toEqual({
    salesAmount: 10,
    refundAmount: 1,
    netSalesAmount: 9,
    orderCount: null,
    storeCount: 1,
    complete: false,
  })
  // The four are the Toss note, the one on what orderCount means, the one on the unknown count and
  // the one on the failed store. Naver's note is missing because its store was not read.
  expect(notes).toHaveLength(4)
  expect(buildSalesView(period, results.slice(1), now).totals).toMatchObject({
    salesAmount: null,
    storeCount: 0,
  })

  const found = (text?: string) =>
    selectSalesStores(results, text)
      .map(({ storeId }) => storeId)
      .join()
  // 't' is the id of the first store, and '토끼' is only a part of the second one's title.
  expect(['', 'mystore', 't', ' 토끼 ', 'none'].map(found)).toEqual(['t,n', 't', 't', 'n', ''])
})
