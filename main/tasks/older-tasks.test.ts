import { expect, test } from 'vitest'
import { DAY, HOUR } from '../../shared/base/time'
import type { ServerNotification } from '../../shared/notices/server-notification'
import { notice, oc, openTasks, price, refusal, START, unchanged } from './testing'

test('only the newest of several waiting notices is carried out', async () => {
  const { registry, book, changes } = openTasks({ products: [{ storeId: 'a' }] })
  await registry.dispatchMany([
    price('old', START - 9, 100),
    price('new', START - 5, 300),
    price('mid', START - 7, 200),
  ])
  expect(changes()).toEqual(['sync a 1 300'])
  expect(book.tasks).toMatchObject([
    { state: 'skipped', result: '최신 알림으로 대체되었습니다' },
    { state: 'done' },
    { state: 'skipped' },
  ])
})

test('a sale that a person has stopped stays so until that person starts it', async () => {
  const products = [{ storeId: 'a', status: 'WAIT' }]
  const { registry, snapshots, rows } = openTasks({ stores: { a: 'toss' }, products })
  const kept = async (...notices: ServerNotification[]) => {
    await registry.dispatchMany(notices)
    return snapshots.at(-1)?.keepsHidden
  }
  const restocked = { type: 'product.restocked' }
  // Another computer may have taken it off sale while there was none.
  expect(await kept(price('1', START - 9, 100, restocked), price('2', START - 8, 200))).toBeUndefined()
  expect(await kept(price('3', START - 7, 300))).toBe(true)
  expect(await kept(price('4', START - 6, 300, restocked))).toBe(true)
  for (const row of rows) row.status = 'SALE'
  expect(await kept(price('5', START - 5, 400))).toBeUndefined()
})

test('a notice about options brings the price that an older one could not', async () => {
  const { registry, book, next, changes } = openTasks({ products: [{ storeId: 'a' }] })
  const options = [{ key: 'A', price: 300, quantity: 1, optionAttributes: [{ name: '색상', value: '파랑' }] }]
  const soldOutOptions = [{ key: 'B', attributes: [{ name: '색상', value: '빨강' }] }]
  const soldOut = (id: string, createdAt: number, snapshot: object) =>
    notice(
      id,
      { type: 'option.soldout', createdAt },
      { soldOutOptions, ocStatus: 'optionSoldout', ...snapshot },
    )
  await registry.dispatchMany([soldOut('plain', START - 20, oc(300, { options }))])
  expect(changes()).toEqual(['zeroOptions a 1'])

  next.sync = [new Error('1'), new Error('2'), new Error('3')]
  await registry.dispatchMany([price('price', START - 10, 200)])
  await registry.retry()
  await registry.retry()
  changes()
  await registry.dispatchMany([soldOut('whole', START - 5, oc(300, { options }))])
  expect(changes()).toEqual(['sync a 1 300'])
  expect(book.tasks.map(({ state }) => state)).toEqual(['done', 'done', 'done'])
})

test('an old notice that is tried again undoes nothing newer', async () => {
  const { registry, book, next, changes } = openTasks({ products: [{ storeId: 'a' }] })
  next.sync = [new Error('1'), new Error('2'), new Error('3')]
  await registry.dispatchMany([price('old', START - 9, 100)])
  await registry.retry()
  await registry.retry()
  next.sync = [refusal()]
  next.pause = [refusal()]
  await registry.dispatchMany([price('new', START - 5, 300)])
  changes()
  await registry.retry(['old'])
  expect(changes()).toEqual([])
  expect(book.tasks).toMatchObject([
    { state: 'skipped', stores: { a: { state: 'skipped', result: '최신 알림으로 대체되었습니다' } } },
    { state: 'manual' },
  ])
})

test('a product that the newest notice has found on sale is not deleted by an older one', async () => {
  const { registry, state, changes, clock, rows } = openTasks({ products: [{ storeId: 'a' }] })
  state.deletion = new Error('HTTP 502')
  await registry.dispatchMany([notice('failed', { createdAt: START - 9 })])
  const onSale = { ocStatus: 'available', availableOptions: [] }
  await registry.dispatchMany([notice('on sale', { createdAt: START - 5 }, onSale)])
  state.deletion = undefined
  for (const row of rows) row.status = 'SALE'
  changes()
  await clock.advance(HOUR)
  await registry.retry()
  await registry.dispatchMany([notice('late', { createdAt: START - 8 })])
  expect(changes()).toEqual([])
})

test('an old notice does nothing while a newer one waits, which then brings all that the old one told', async () => {
  const stores = { a: 'naver', b: 'naver' } as const
  const { registry, book, state, next, clock, changes } = openTasks({
    stores,
    products: [{ storeId: 'a' }, { storeId: 'b' }, { storeId: 'a', itemKey: 'WAAAAAA' }],
  })
  state.deletion = new Error('HTTP 502')
  next.sync = Array.from({ length: 6 }, () => new Error('HTTP 502'))
  const other = { itemKey: 'WAAAAAA' }
  await registry.dispatchMany([
    price('price', START - 9, 100),
    notice('soldout', { createdAt: START - 9 }, other),
  ])
  await registry.retry()
  await registry.retry()
  state.deletion = undefined
  for (const storeId of Object.keys(stores)) state.loggedOut.add(storeId)
  const soldOut = { type: 'option.soldout', createdAt: START - 5 }
  await registry.dispatchMany([
    notice('options', soldOut, oc(300)),
    price('restocked', START - 5, 400, {}, other),
  ])
  state.loggedOut.clear()
  changes()
  await clock.advance(HOUR)
  await registry.retry()
  expect(changes()).toEqual(['sync a 1 300', 'sync b 2 300', 'sync a 3 400'])
  expect(book.tasks.map(({ state: own }) => own)).toEqual(['done', 'skipped', 'done', 'done'])
})

test('an old notice that is tried again after weeks undoes nothing that is forgotten by then', async () => {
  const { registry, next, clock, changes, rows } = openTasks({
    stores: { a: 'naver', b: 'naver' },
    products: [{ storeId: 'a' }, { storeId: 'b' }],
  })
  next.sync = Array.from({ length: 6 }, () => new Error('HTTP 502'))
  await registry.dispatchMany([price('old', START - 9, 100)])
  await registry.retry()
  await registry.retry()
  // The other store no longer has the product, so the old to-do stays open there.
  rows.pop()
  await registry.dispatchMany([price('new', START - 5, 300)])
  await clock.advance(8 * DAY)
  changes()
  await registry.retry(['old'])
  expect(changes()).toEqual([])
})

test('an old notice that failed here undoes nothing that another computer has done meanwhile', async () => {
  const { registry, state, next, clock, changes } = openTasks({ products: [{ storeId: 'a' }] })
  next.sync = [new Error('1'), new Error('2'), new Error('3')]
  await registry.dispatchMany([price('old', START - 9, 100)])
  await registry.retry()
  await registry.retry()
  state.standing = () => 'other'
  await registry.dispatchMany([
    price('new', START - 5, 300),
    notice('options', { type: 'option.soldout', createdAt: START }, oc(400)),
  ])
  await clock.advance(2 * DAY)
  await registry.retry()
  changes()
  state.standing = () => 'owner'
  await registry.retry()
  expect(changes()).toEqual(['sync a 1 400'])
})

test('an old notice to a store undoes nothing that a newer one found right already', async () => {
  const { registry, book, next, changes } = openTasks({ products: [{ storeId: 'a' }] })
  next.sync = [new Error('HTTP 502'), unchanged]
  await registry.dispatchMany([price('old', START - 9, 100, { storeId: 'a' })])
  await registry.dispatchMany([price('new', START - 5, 300, { storeId: 'a' })])
  changes()
  await registry.retry()
  expect(changes()).toEqual([])
  expect(book.tasks.map(({ state }) => state)).toEqual(['skipped', 'skipped'])
})

test('a notice is not carried out when a newer one arrives before its turn', async () => {
  const products = [{ storeId: 'a', itemKey: 'WAAAAAA' }, { storeId: 'a' }]
  const { registry, state, changes } = openTasks({ products })
  let looks = 0
  let newer: Promise<unknown> | undefined
  state.standing = () => {
    // The first batch has begun with its first notice.
    if (++looks === 2) newer = registry.dispatchMany([price('restocked', START - 5, 300)])
    return 'owner'
  }
  const other = notice('other', { type: 'product.price' }, { ...oc(100), itemKey: 'WAAAAAA' })
  await registry.dispatchMany([other, notice('soldout', { createdAt: START - 9 })])
  await newer
  expect(changes()).toEqual(['sync a 1 100', 'sync a 2 300'])
})

test('an older to-do is closed when a newer notice has settled it, but not one whose sale was stopped', async () => {
  const { registry, book, next } = openTasks({ products: [{ storeId: 'a' }] })
  next.sync = [{ ...unchanged, blocked: '옵션 구성이 바뀌었습니다' }, refusal()]
  next.pause = [refusal()]
  await registry.dispatchMany([price('blocked', START - 9, 100)])
  await registry.dispatchMany([price('stopped', START - 8, 200)])
  next.sync = [unchanged]
  await registry.dispatchMany([price('new', START - 5, 300)])
  expect(book.tasks).toMatchObject([
    {
      state: 'done',
      result: expect.stringMatching(/\n→ 이후 알림\(\d\d\. \d\d\. \d\d:\d\d\)으로 자동 처리/),
    },
    { state: 'manual' },
    { state: 'skipped', result: '오너클랜과 같아 바꿀 것이 없습니다' },
  ])
})
