import { expect, test } from 'vitest'
import type { OrderSheet } from '../order-line'
import { sheetToSend } from '../sheet-blocked'
import { someLine } from '../some-line'
import { lastYearRanges, orderRanges, startOfDay } from './day-ranges'
import { orderCounts } from './order-counts'
import { OrderSheets } from './order-sheets'

const at = (day: string) => Date.parse(`${day}T12:00:00+09:00`)
const texts = (ranges: readonly { startDate: string; endDate: string }[]) =>
  ranges.map(({ startDate, endDate }) => `${startDate} ${endDate}`)

test.each([
  ['a month', at('2026-03-15'), undefined, ['2026-02-13 2026-03-12', '2026-03-13 2026-03-16']],
  ['three days', at('2026-03-15'), 2, ['2026-03-13 2026-03-16']],
  ['tomorrow in Korea', Date.parse('2026-03-15T20:00:00Z'), 0, ['2026-03-16 2026-03-17']],
])('orders are searched in ranges that the marketplace allows: %s', (_, now, days, expected) => {
  expect(texts(orderRanges(now, days))).toEqual(expected)
})

test.each([
  ['2026-03-15', 13, '2026-03-01 2026-03-15', '2025-03-15 2025-03-31'],
  ['2026-03-01', 13, '2026-03-01 2026-03-01', '2025-03-01 2025-03-31'],
  ['2028-02-29', 12, '2028-02-01 2028-02-29', '2027-03-01 2027-03-31'],
])('the year before %s has %i months', (day, count, newest, oldest) => {
  const ranges = texts(lastYearRanges(at(day)))
  expect([ranges.length, ranges[0], ranges.at(-1)]).toEqual([count, newest, oldest])
  expect(ranges[1]?.slice(0, 10)).toBe(`${ranges[1]?.slice(0, 8)}01`)
})

test('a day begins at midnight in Korea', () => {
  expect(new Date(startOfDay('2026-03-15')).toISOString()).toBe('2026-03-14T15:00:00.000Z')
})

test('orders are counted once, whatever they hold', () => {
  const line = (orderNo: string, productOrderStatus: string, more = {}) =>
    someLine({ orderNo, productOrderStatus, ...more })
  const counts = orderCounts(
    [
      line('1', 'PAYED'),
      line('1', 'PAYED'),
      line('2', 'PAYED', { placingOrderAt: 1 }),
      line('3', 'PAYED', { claimStatus: 'CANCEL_REQUEST' }),
      line('4', 'DELIVERED', { claimStatus: 'RETURN_COLLECTED' }),
      line('5', 'DELIVERED', { claimStatus: 'EXCHANGE_REJECT' }),
    ],
    7,
  )
  expect(Object.fromEntries(Object.entries(counts).filter(([, count]) => count > 0))).toEqual({
    newOrderCases: 1,
    deliveryPreparingCases: 1,
    deliveredCases: 2,
    cancelClaimCases: 1,
    returnClaimCases: 1,
    returnCollectDoneCases: 1,
    dispatchDelayCases: 7,
  })
})

const sheet = (orderNo: string, productOrderNo: string, receiverTelNo1 = '010-0000-0001'): OrderSheet => ({
  storeId: 's',
  orderNo,
  receiverName: '김다솜',
  receiverTelNo1,
  receiverTelNo2: '',
  receiverZipCode: '99001',
  receiverIntegratedAddress: '',
  receiverDisplayBaseAddress: '가온특별시 나래구 다솜로 12',
  receiverDisplayDetailAddress: '',
  productOrderMemo: '',
  individualCustomUniqueCode: '',
  products: [{ productOrderNo, productName: '우산', option: '', quantity: 1, sellerProductCode: '' }],
})

test('an order for two receivers gets no sheet', () => {
  const sheets = new OrderSheets()
  for (const one of [sheet('1', '11'), sheet('2', '21'), sheet('1', '12'), sheet('2', '22', 'other')]) {
    sheets.add(one)
  }
  sheets.add(sheet('2', '23'))
  expect(
    sheets.all.map(({ orderNo, products }) => [orderNo, products.map((one) => one.productOrderNo)]),
  ).toEqual([['1', ['11', '12']]])
  expect([sheets.has('2'), sheets.has('3')]).toEqual([true, false])
})

test('who packs an order by hand gets no product that the buyer cancels', () => {
  const whole = {
    ...sheet('1', '11'),
    products: [...sheet('1', '11').products, ...sheet('1', '12').products],
  }
  const cancelling = { claimStatus: 'CANCEL_REQUEST' }
  const products = (...lines: Parameters<typeof someLine>[0][]) =>
    sheetToSend(whole, lines.map(someLine)).products
  const numbers = (...lines: Parameters<typeof someLine>[0][]) =>
    products(...lines).map(({ productOrderNo }) => productOrderNo)
  expect(numbers({ productOrderNo: '11', ...cancelling }, { productOrderNo: '12' })).toEqual(['12'])
  expect(numbers({ productOrderNo: '11', ...cancelling }, { productOrderNo: '12', ...cancelling })).toEqual([
    '11',
    '12',
  ])
  const [partly] = products({ productOrderNo: '11', claimStatus: 'CANCEL_DONE', isPartClaim: true })
  expect(partly?.option).toBe('일부 취소완료')
})
