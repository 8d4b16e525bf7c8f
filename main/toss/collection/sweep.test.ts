import { expect, test } from 'vitest'
import { HOUR } from '../../../shared/base/time'
import { applyConfirmed, type FullSweep, fullSweepDue, mergeSweep, type TossSweep } from './sweep'

const row = (orderProductId: number, orderProductStatus: string, orderedAt = '2026-03-14T09:00:00') => ({
  orderProductId,
  orderProductStatus,
  orderedAt,
})
const sweep = (
  rows: readonly ReturnType<typeof row>[],
  delayed: readonly string[] = [],
  claims: Record<string, string> = {},
): FullSweep => ({
  at: 1,
  rows: new Map(rows.map((one) => [String(one.orderProductId), one])),
  delayed: new Map(delayed.map((key) => [key, `order of ${key}`])),
  claims: new Map(
    Object.entries(claims).map(([key, status]) => [key, { type: 'RETURN', claim: { status } }] as const),
  ),
})
const shown = ({ rows, delayed, claims }: TossSweep) => ({
  rows: [...rows].map(([key, { orderProductStatus }]) => `${key} ${String(orderProductStatus)}`),
  delayed: [...delayed.keys()],
  claims: [...claims].map(([key, { claim }]) => `${key} ${String(claim.status)}`),
})

const NOW = 100 * HOUR
test.each([
  ['never', undefined, true],
  ['almost six hours ago', NOW - 6 * HOUR + 1, false],
  ['six hours ago', NOW - 6 * HOUR, true],
  ['by a clock that was set back', NOW + 1, true],
])('everything is read again when that was done %s', (_, at, due) => {
  expect(fullSweepDue(at === undefined ? undefined : { ...sweep([]), at }, NOW)).toBe(due)
})

test('what was read later replaces what it shows, and what has left its tabs', () => {
  const full = sweep(
    [
      row(1, '결제완료'),
      row(2, '배송중'),
      row(3, '배송중', '2026-03-01T09:00:00'),
      row(4, '발송지연', 'unknown'),
      row(5, '구매확정'),
      row(7, '상품준비중', '2026-03-05T09:00:00'),
      row(8, '상품준비중', '2026-03-04T09:00:00'),
    ],
    ['1', '4'],
    { a: 'REQUESTED', b: 'REQUESTED' },
  )
  const urgent = sweep([row(6, '결제완료'), row(1, '상품준비중')], ['6'], { b: 'COMPLETED' })
  const recent = Date.parse('2026-03-13T00:00:00+09:00')
  const unsent = Date.parse('2026-03-05T00:00:00+09:00')
  expect(shown(mergeSweep(full, urgent, { recent, unsent }))).toEqual({
    rows: ['1 상품준비중', '3 배송중', '4 발송지연', '5 구매확정', '8 상품준비중', '6 결제완료'],
    delayed: ['4', '6'],
    claims: ['a REQUESTED', 'b COMPLETED'],
  })
})

test('a confirmation stays, also on rows that later readings do not see', () => {
  const full = sweep([row(1, '결제완료'), row(2, '배송중'), row(3, '결제완료')])
  expect(shown(applyConfirmed(full, ['1', '2'])).rows).toEqual(['1 상품준비중', '2 배송중', '3 결제완료'])
})
