import { expect, test } from 'vitest'
import { DAY, HOUR } from '../../../shared/base/time'
import type { OrderLine } from '../../../shared/orders/order-line'
import { someLine } from '../../../shared/orders/some-line'
import { LastingLines } from './lasting-lines'

const START = 1_800_000_000_000

/** What is left of these lines after each further reading, which lacks them. */
function readings(line: Partial<OrderLine>, later: Partial<OrderLine> | undefined, ...hours: number[]) {
  let now = START
  const lines = new LastingLines({ now: () => now }, () => undefined)
  const before = someLine({ orderedAt: START - DAY, ...line })
  expect(lines.sift('s', [before], true)).toEqual({ orders: [before], missing: [] })
  return hours.map((hour) => {
    now = START + hour * HOUR
    const { orders, missing } = lines.sift('s', later ? [{ ...before, ...later }] : [], true)
    expect(missing.every((orderNo) => orderNo === before.orderNo)).toBe(true)
    return missing.length > 0 ? 'missing' : (orders[0]?.productOrderStatus ?? 'gone')
  })
}

const cancelling = { claimStatus: 'CANCEL_REQUEST', section: 'claim' } as const
const free = { claimStatus: undefined, section: 'action' } as const

test.each<[string, Partial<OrderLine>, Partial<OrderLine> | undefined, string]>([
  ['that is to be sent is missing', {}, undefined, 'missing'],
  ['that was sent may go', { productOrderStatus: 'DELIVERING', section: 'done' }, undefined, 'gone'],
  ['that is too old for the lists may go', { orderedAt: START - 30 * DAY }, undefined, 'gone'],
  ['is missing while its open claim is', cancelling, free, 'missing'],
  ['has none once it was sent', cancelling, { ...free, productOrderStatus: 'DELIVERING' }, 'DELIVERING'],
])('a line %s when a list lacks it', (_, line, later, result) => {
  expect(readings(line, later, 1)).toEqual([result])
})

test('what stays missing is gone: a claim with the next collection, an order after three hours', () => {
  expect(readings(cancelling, free, 1, 2)).toEqual(['missing', 'PAYED'])
  expect(readings({}, undefined, 1, 3, 4)).toEqual(['missing', 'missing', 'gone'])
})

test('a line keeps what was told of it once, also when a list lacks it for a while', () => {
  const lines = new LastingLines({ now: () => START }, ({ amount }) => (amount ? { amount } : undefined))
  const line = someLine({ orderedAt: START - DAY, section: 'done', productOrderStatus: 'DELIVERED' })
  const amountIn = (listed: OrderLine[], isWhole: boolean) =>
    lines.sift('s', listed, isWhole).orders.map(({ amount }) => amount)
  expect(amountIn([{ ...line, amount: 9000 }], true)).toEqual([9000])
  expect(amountIn([], false)).toEqual([])
  expect(amountIn([{ ...line, amount: undefined }], true)).toEqual([9000])
})
