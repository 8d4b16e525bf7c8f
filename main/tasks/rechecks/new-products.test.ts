import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { DAY, HOUR, MINUTE } from '../../../shared/base/time'
import type { OwnerclanItem } from '../../../shared/ownerclan/purchase-record'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import { preparedProduct } from '../../../shared/products/testing'
import { CodedError } from '../../base/errors'
import { NewProducts } from './new-products'
import { lastMissing } from '../older-tasks'
import { ITEM, notice, openTasks, price, START } from '../testing'

/** The store was registering for an hour when the product came there. */
function openStore(change: Partial<PreparedProduct>, sentAt?: number) {
  const tasks = openTasks({ stores: { a: 'naver', b: 'naver' }, products: [{ storeId: 'a' }] })
  const { clock, book, registry } = tasks
  const pool = [
    preparedProduct({ productId: ITEM, createdAt: 0, updatedAt: START - HOUR - MINUTE, ...change }),
  ]
  const supplier = { answer: (): OwnerclanItem | undefined => undefined }
  const file = join(mkdtempSync(join(tmpdir(), 'new-products-')), 'new-products.json')
  const open = () =>
    new NewProducts({
      clock,
      file,
      registeringSince: () => clock.now() - HOUR,
      listStores: async () => [{ storeId: 'a', title: '', marketplaceType: 'naver', managedBy: 'app' }],
      productsByIds: async () => pool,
      ocItem: async () => supplier.answer(),
      lastMissing: (storeId, itemKey) => lastMissing(storeId, book.about(itemKey)),
      take: (notices) => registry.take(notices),
    })
  open().add({ storeId: 'a', itemKey: ITEM, sentAt })
  const check = async () => {
    // After a restart.
    await open().check()
    await registry.worked()
    return tasks.changes()
  }
  const add = (itemKey: string, sentAt?: number) => open().add({ storeId: 'a', itemKey, sentAt })
  return { ...tasks, pool, supplier, check, add }
}

test.each<[what: string, change: Partial<PreparedProduct>, done: string[]]>([
  ['is as it was chosen', {}, []],
  ['was prepared for this registration', { createdAt: START - MINUTE, updatedAt: START - MINUTE }, []],
  ['was sold out meanwhile', { status: 'outofstock', updatedAt: START - MINUTE }, ['delete a 1']],
  ['costs more by now', { price: 700, updatedAt: START - MINUTE }, ['sync a 1 700']],
])('a new product that %s', async (_, change, done) => {
  const { check } = openStore(change)
  expect(await check()).toEqual(done)
  expect(await check()).toEqual([])
})

test('what an earlier run has sent may have changed before this one began', async () => {
  const change = { price: 700, updatedAt: START - 70 * HOUR }
  expect(await openStore(change).check()).toEqual([])
  expect(await openStore(change, START - 72 * HOUR).check()).toEqual(['sync a 1 700'])
})

test('a computer that takes over the automatic work does not look at the products of a whole year', async () => {
  const { check, clock, add } = openStore({ status: 'outofstock', updatedAt: START - MINUTE })
  await clock.advance(5 * DAY)
  add('W000002')
  expect(await check()).toEqual([])
})

test('products that were sent before a week without the computer are all looked at', async () => {
  const { check, add } = openStore({ status: 'outofstock', updatedAt: START - MINUTE }, START - 7 * DAY)
  add('W000002', START - 7 * DAY)
  expect(await check()).toEqual(['delete a 1'])
})

test('the supplier is asked where the pool cannot tell, and again after it was down', async () => {
  const { check, supplier, book } = openStore({ status: 'invalid' })
  supplier.answer = () => {
    throw new CodedError('X', '', { cls: 'network' })
  }
  expect(await check()).toEqual([])
  supplier.answer = () => ({ status: 'discontinued', price: 100, options: [] })
  expect(await check()).toEqual(['delete a 1'])
  expect(book.tasks).toMatchObject([
    { state: 'done', notification: { title: expect.stringMatching(/^스마트스토어 .*\(등록 중 변경\)/) } },
  ])
})

test('a notice that has not found the product yet does not count as newer, but one that comes later does', async () => {
  const updatedAt = START - 2 * MINUTE
  const { check, registry, changes, rows } = openStore({ status: 'outofstock', updatedAt })
  const [row] = rows.splice(0)
  rows.push({ ...row!, id: '2', storeId: 'b' })
  await registry.dispatchMany([notice('early', { createdAt: updatedAt + 1 })])
  expect(changes()).toEqual(['delete b 2'])
  rows.push(row!)
  expect(await check()).toEqual(['delete a 1'])

  const other = openStore({ status: 'outofstock', updatedAt })
  await other.registry.dispatchMany([price('back', START, 300)])
  expect([other.changes(), await other.check()]).toEqual([['sync a 1 300'], []])
})
