import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { HOUR, MINUTE } from '../../shared/base/time'
import { fakeClock } from '../base/fake-clock'
import { KeptProductNumbers } from './product-numbers'

const productCounts = { onSale: 5, outOfStock: 1, modifyRequest: 0 }
const statuses = { total: 6, sale: 5, outOfStock: 1, wait: 0, unadmission: 0, rejection: 0 }
const productStatuses = { ...statuses, suspension: 0, close: 0, prohibition: 0 }

const listed = () => undefined

test('products are counted every six hours, and what was known stays when that fails', async () => {
  const clock = fakeClock()
  const file = join(mkdtempSync(join(tmpdir(), 'numbers-')), 'product-counts.json')
  const numbers = new KeptProductNumbers({ file, clock, listed })
  expect(numbers.due('shop')).toBe(true)
  expect(numbers.carry('shop')).toEqual({})

  numbers.carry('shop', {})
  await clock.advance(30 * MINUTE - 1)
  expect(numbers.due('shop')).toBe(false)
  await clock.advance(1)
  expect(numbers.due('shop')).toBe(true)

  const readAt = clock.now()
  expect(numbers.carry('shop', { productCounts })).toEqual({ productCounts, productCountsAt: readAt })
  await clock.advance(6 * HOUR - 1)
  expect(numbers.due('shop')).toBe(false)
  await clock.advance(1)
  expect(numbers.due('shop')).toBe(true)
  expect(numbers.carry('shop', {})).toEqual({ productCounts, productCountsAt: readAt })
  expect(numbers.carry('shop', { productStatuses })).toMatchObject({ productCounts, productStatuses })

  const next = new KeptProductNumbers({ file, clock, listed })
  expect(next.carry('shop')).toEqual(numbers.carry('shop'))
  expect(next.due('shop')).toBe(false)
  clock.setTime(readAt)
  expect(next.due('shop')).toBe(true)
})

test('an entry that is none costs only itself', () => {
  const file = join(mkdtempSync(join(tmpdir(), 'numbers-')), 'product-counts.json')
  const stores = { good: { attemptedAt: 1, productCounts }, bad: { attemptedAt: '1', productCounts } }
  writeFileSync(file, JSON.stringify({ version: 1, stores }))
  const numbers = new KeptProductNumbers({ file, clock: fakeClock(), listed })
  expect(numbers.carry('good')).toEqual({ productCounts })
  expect(numbers.carry('bad')).toEqual({})
})

test('after a registration by a person the products are counted anew', async () => {
  const clock = fakeClock()
  const file = join(mkdtempSync(join(tmpdir(), 'numbers-')), 'product-counts.json')
  const numbers = new KeptProductNumbers({ file, clock, listed })
  numbers.carry('shop', { productCounts })
  await clock.advance(MINUTE)
  numbers.changedByHand('shop', clock.now())
  expect(numbers.due('shop')).toBe(true)
  await clock.advance(MINUTE)
  numbers.carry('shop', {})
  expect(numbers.due('shop')).toBe(false)
})

test('the numbers tell of products that were registered elsewhere', async () => {
  const clock = fakeClock()
  const file = join(mkdtempSync(join(tmpdir(), 'numbers-')), 'product-counts.json')
  let known: number | undefined = 90
  const numbers = new KeptProductNumbers({ file, clock, listed: () => known })
  const grownAfter = async (total: number, suspension: number, inCatalog: number | undefined) => {
    known = inCatalog
    await clock.advance(HOUR)
    numbers.carry('shop', { productStatuses: { ...productStatuses, total, suspension } })
    return numbers.registeredElsewhereAt('shop') === clock.now()
  }
  // The seller's own products are in no catalog.
  expect(await grownAfter(100, 0, 90)).toBe(false)
  // Ours come and go in both.
  expect(await grownAfter(105, 0, 95)).toBe(false)
  expect(await grownAfter(105, 5, 90)).toBe(false)
  // In the middle of a registration nobody can say.
  expect(await grownAfter(120, 5, undefined)).toBe(false)
  expect(await grownAfter(120, 5, 105)).toBe(false)
  expect(await grownAfter(121, 5, 105)).toBe(true)
  expect(await grownAfter(121, 5, 106)).toBe(false)
  numbers.carry('shop', { productCounts })
  const next = new KeptProductNumbers({ file, clock, listed })
  expect(next.registeredElsewhereAt('shop')).toBe(numbers.registeredElsewhereAt('shop'))
})
