import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { DAY, HOUR, MINUTE } from '../../shared/base/time'
import type { DiagLogInput } from '../../shared/diagnostics/log-record'
import { CodedError } from '../base/errors'
import { configureDiagnostics } from '../diagnostics/diag'
import { recordedLog } from '../diagnostics/recorded-log'
import { ITEM, lostLogin, notice, oc, openTasks, refusal, START, unchanged } from './testing'

let log: DiagLogInput[]
beforeEach(() => {
  log = recordedLog()
})
afterEach(() => configureDiagnostics())

const price = (id: string, createdAt: number, cost: number, more = {}, payload = {}) =>
  notice(id, { type: 'product.price', createdAt, ...more }, { ...oc(cost), ...payload })

test('a sold-out product leaves all stores: deleted, or off sale where it has sold', async () => {
  const products = [{ storeId: 'a' }, { storeId: 'a', sold: true }, { storeId: 'b' }]
  const tasks = openTasks({ stores: { a: 'naver', b: 'naver' }, products })
  const { registry, book, changes, saves } = tasks
  const others = [notice('unknown', { type: 'later.version' }), notice('soldout', {}, { ...oc(5), more: 1 })]
  // The last product is sold out whatever the snapshot says of its options.
  Object.assign(others[1]?.payload ?? {}, { oc: { status: 'soldout', options: [] } })
  expect(await registry.dispatchMany(others)).toEqual([false, true])
  expect(changes()).toEqual(['delete a 1,2', 'zeroStock a 2', 'delete b 3'])
  const result = [
    'a 상점: 의자 품절 — 삭제 1개, 판매 이력으로 품절(재고 0) 1개',
    'b 상점: 의자 품절 — 삭제 1개, 판매 이력으로 품절(재고 0) 0개',
  ]
  expect(book.tasks).toMatchObject([{ taskId: 'soldout', state: 'done', result: result.join('\n') }])
  // What is done needs no copy of the supplier's product.
  const [stored] = JSON.parse(readFileSync(tasks.file, 'utf8'))
  expect(stored.notification).toMatchObject({ body: '' })
  expect(Object.keys(stored.notification.payload)).toEqual(['itemKey', 'productName', 'soldOutOptions'])
  expect(saves()).toBe(1)

  await registry.dispatchMany(others)
  await registry.retry()
  expect([changes(), saves()]).toEqual([[], 1])
})

test('a full disk neither stops what waits nor keeps its result from the seller, and new notices come again', async () => {
  const { registry, file, state, next, changes, saves } = openTasks({ products: [{ storeId: 'a' }] })
  state.loggedOut.add('a')
  await registry.dispatchMany([price('n', START, 100)])
  mkdirSync(`${file}.tmp`)
  state.loggedOut.clear()
  next.sync = [refusal()]
  const before = saves()
  await registry.retry()
  expect([changes(), saves() - before]).toEqual([['sync a 1 100', 'suspend a 1'], 1])
  await expect(registry.dispatchMany([notice('new', {}, { itemKey: 'WAAAAAA' })])).rejects.toThrow()
})

test('a product that no store has leaves no trace, and no center is asked', async () => {
  const { registry, book, state, calls } = openTasks({ products: [{ storeId: 'a' }] })
  state.without.add('a')
  await registry.dispatchMany([notice('n')])
  expect([book.tasks, calls()]).toEqual([[], ['stores ']])
})

test('a search that comes empty closes nothing while the catalog knows the products', async () => {
  const products = [{ storeId: 'a' }, { storeId: 'a', itemKey: 'WAAAAAA' }]
  const { registry, state, next, changes, rows } = openTasks({ products })
  state.listed.add('a')
  next.find = [new Map(), new Map()]
  await registry.dispatchMany([notice('one'), notice('two', {}, { itemKey: 'WAAAAAA' })])
  expect(rows).toEqual([])
  expect(changes()).toEqual(['number a', 'delete a 1', 'delete a 2'])
})

test.each([
  ['logged out', '스토어 로그인 후 다시 확인합니다'],
  ['busy', '상품 삭제가 진행 중입니다. 끝난 뒤 다시 시도합니다'],
  ['other', '다른 PC에서 자동 처리 중입니다'],
  ['unconfirmed', '서버 연결을 확인한 뒤 자동 처리합니다'],
])('a store that is %s waits without counting an attempt', async (why, result) => {
  const { registry, book, state, changes, saves } = openTasks({ products: [{ storeId: 'a' }] })
  if (why === 'logged out') state.loggedOut.add('a')
  if (why === 'busy') state.busy.add('a')
  if (why === 'other' || why === 'unconfirmed') state.standing = () => why
  await registry.dispatchMany([notice('n', { storeId: 'a' })])
  for (let poll = 0; poll < 5; poll++) {
    // oxlint-disable-next-line no-await-in-loop -- one after another
    await registry.retry()
  }
  expect(book.tasks).toMatchObject([{ state: 'pending', attempts: 0, result }])
  expect(changes()).toEqual([])
  if (why === 'other') expect(saves()).toBe(1)

  state.loggedOut.clear()
  state.busy.clear()
  state.standing = () => 'owner'
  await registry.retryStore('a')
  expect([book.tasks[0]?.state, changes()]).toEqual(['done', ['delete a 1']])
})

test('failures are tried again ever later, and then by a person only', async () => {
  const { registry, book, state, next, clock } = openTasks({ products: [{ storeId: 'a' }] })
  next.sync = Array.from({ length: 8 }, () => new Error('HTTP 502'))
  await registry.dispatchMany([price('n', START, 100, { storeId: 'a' })])
  const waits: (number | undefined)[] = []
  for (;;) {
    const { state: own, retryAt } = book.tasks[0] ?? {}
    waits.push(own === 'pending' ? 0 : retryAt && (retryAt - clock.now()) / HOUR)
    if (own === 'failed' && retryAt === undefined) break
    // oxlint-disable-next-line no-await-in-loop -- one after another
    await clock.advance((waits.at(-1) ?? 0) * HOUR)
    // oxlint-disable-next-line no-await-in-loop
    await registry.retry()
  }
  expect(waits).toEqual([0, 0, 1, 3, 6, 12, undefined])
  expect(book.attention()).toMatchObject([{ result: expect.stringContaining('자동 재시도를 마쳤습니다') }])
  expect(log.filter(({ code }) => code === 'TASK_FAILED')).toHaveLength(7)

  // A person who asks for it on another computer than the one that works changes nothing.
  state.standing = () => 'other'
  await registry.retry(['n'])
  state.standing = () => 'owner'
  await registry.retry()
  expect(book.tasks[0]?.attempts).toBe(7)
  await registry.retry(['n'])
  await registry.retry(['n'])
  expect(book.tasks[0]?.state).toBe('done')
})

test('a store that only waits for its login does not wait for the next try in another one', async () => {
  const { registry, book, state, next, clock, changes } = openTasks({
    stores: { a: 'naver', b: 'naver' },
    products: [{ storeId: 'a' }, { storeId: 'b' }],
  })
  state.loggedOut.add('a')
  next.sync = [new Error('1'), new Error('2'), new Error('3')]
  await registry.dispatchMany([price('n', START, 100)])
  await registry.retry()
  await registry.retry()
  changes()
  // That uses up no try of the other store.
  next.stores = [new Error('HTTP 503')]
  await registry.retry()
  state.loggedOut.clear()
  await registry.retry()
  await registry.retry()
  expect([changes(), book.tasks[0]?.state]).toEqual([['sync a 1 100'], 'failed'])
  await clock.advance(HOUR)
  await registry.retry()
  expect([changes(), book.tasks[0]?.state]).toEqual([['sync b 2 100'], 'done'])
})

test('a lost login stops its store for the rest of the batch, and no other', async () => {
  const { registry, book, next, changes } = openTasks({
    stores: { a: 'naver', b: 'naver' },
    products: [
      { storeId: 'a' },
      { storeId: 'b' },
      { storeId: 'a', itemKey: 'W2' },
      { storeId: 'a', itemKey: 'WAAAAAA' },
    ],
  })
  next.sync = [lostLogin()]
  await registry.dispatchMany([
    price('one', START, 100),
    notice('two', { type: 'product.price' }, { ...oc(100), itemKey: 'WAAAAAA' }),
  ])
  expect(changes()).toEqual(['sync a 1 100', 'sync b 2 100'])
  expect(book.tasks).toMatchObject([
    { state: 'pending', attempts: 0, stores: { a: { state: 'pending' }, b: { state: 'done' } } },
    { state: 'pending', attempts: 0, stores: { a: { state: 'pending' }, b: { state: 'skipped' } } },
  ])
  await registry.retry()
  expect(changes()).toEqual(['sync a 1 100', 'sync a 4 100'])
})

test('a product that the center does not give out keeps no other one waiting', async () => {
  const { registry, book, next, changes } = openTasks({
    products: [{ storeId: 'a' }, { storeId: 'a', itemKey: 'WAAAAAA' }],
  })
  next.sync = [Object.assign(lostLogin(), { status: 403 })]
  await registry.dispatchMany([
    price('one', START, 100),
    notice('two', { type: 'product.price' }, { ...oc(100), itemKey: 'WAAAAAA' }),
  ])
  expect(changes()).toEqual(['sync a 1 100', 'sync a 2 100'])
  expect(book.tasks).toMatchObject([{ state: 'pending', attempts: 1 }, { state: 'done' }])
})

test('while the marketplace wants to be left alone its stores wait, and nothing counts as a failure', async () => {
  const { registry, book, next, calls } = openTasks({ products: [{ storeId: 'a' }] })
  const paused = () => new CodedError('MARKET_COOLDOWN', '14:30까지 멈춥니다.', { cls: 'upstream' })
  next.find = [paused(), paused(), paused()]
  await registry.dispatchMany([price('one', START, 100), notice('two', {}, { itemKey: 'WAAAAAA' })])
  calls()
  await registry.retry()
  expect(calls().filter((call) => call.startsWith('find'))).toHaveLength(1)
  await registry.retry()
  const waiting = { state: 'pending', attempts: 0, result: '14:30까지 멈춥니다.' }
  expect(book.tasks).toMatchObject([waiting, waiting])
  await registry.retry()
  expect(book.tasks).toMatchObject([{ state: 'done' }])
})

test('a failure from before the clock was set back is tried again all the same', async () => {
  const { registry, next, clock, changes } = openTasks({ products: [{ storeId: 'a' }] })
  clock.setTime(START + 300 * DAY)
  next.sync = [new Error('1'), new Error('2'), new Error('3')]
  await registry.dispatchMany([price('n', START, 100)])
  await registry.retry()
  await registry.retry()
  clock.setTime(START)
  changes()
  await registry.retry()
  expect(changes()).toEqual(['sync a 1 100'])
})

test('when another computer takes over, the rest of the batch waits for it', async () => {
  const products = [{ storeId: 'a' }, { storeId: 'a', itemKey: 'WAAAAAA' }]
  const { registry, book, state, changes, rows } = openTasks({ products })
  state.standing = () => (rows.length === 2 ? 'owner' : 'other')
  await registry.dispatchMany([notice('one'), notice('two', {}, { itemKey: 'WAAAAAA' })])
  expect(changes()).toEqual(['delete a 1'])
  expect(book.tasks.map(({ state: own }) => own)).toEqual(['done', 'pending'])
})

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
  expect(book.tasks.map(({ state: own }) => own)).toEqual(['skipped', 'skipped', 'done', 'done'])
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

test('notices that came while the computer was off are carried out, and forgotten a day later', async () => {
  const { registry, book, state, clock, changes } = openTasks({ products: [{ storeId: 'a' }] })
  state.loggedOut.add('a')
  await registry.dispatchMany([notice('n', { createdAt: START - 3 * DAY })])
  await clock.advance(DAY - MINUTE)
  await registry.retry()
  expect(book.tasks).toHaveLength(1)
  await clock.advance(2 * MINUTE)
  await registry.retry()
  expect([book.tasks, changes()]).toEqual([[], []])
  expect(log).toContainEqual(expect.objectContaining({ code: 'TASK_EXPIRED_PENDING', storeId: 'a' }))
})

test('two calls at the same time do nothing twice, and each product is looked up once', async () => {
  const products = [{ storeId: 'a' }, { storeId: 'a', itemKey: 'WAAAAAA' }]
  const { registry, calls } = openTasks({ products })
  const notices = [
    price('one', START, 100),
    notice('two', { type: 'product.price' }, { ...oc(200), itemKey: 'WAAAAAA' }),
  ]
  await Promise.all([registry.dispatchMany(notices), registry.dispatchMany(notices), registry.retry()])
  expect(calls()).toEqual(['stores ', 'login a', `find a ${ITEM},WAAAAAA`, 'sync a 1 100', 'sync a 2 200'])
})

test('long work in a store waits only for what it has begun there itself', async () => {
  const { registry, book, state, next } = openTasks({ products: [{ storeId: 'a' }] })
  state.loggedOut.add('a')
  await registry.dispatchMany([notice('n')])
  let end = () => {}
  next.stores = [new Promise((resolve) => (end = () => resolve([])))]
  const batch = registry.retry()
  await registry.retryStore('a')
  expect(book.tasks).toMatchObject([{ state: 'pending' }])
  end()
  await batch
})

test('a notice to a store that is not ours waits for it, one to all is done when there is none', async () => {
  const { registry, book } = openTasks({ stores: {} })
  await registry.dispatchMany([notice('all'), notice('one', { storeId: 'new' })])
  expect(book.tasks).toMatchObject([
    { state: 'skipped', result: '운영 중인 스토어가 없습니다' },
    { state: 'pending', result: '스토어 로그인 후 다시 확인합니다' },
  ])
})

test('a list of stores that cannot be read, or a malformed notice, counts as a failure', async () => {
  const { registry, book, next } = openTasks()
  next.stores = [new Error('HTTP 503')]
  await registry.dispatchMany([notice('n')])
  expect(book.tasks).toMatchObject([{ attempts: 1, result: '자동 처리 실패: HTTP 503' }])
  await registry.dispatchMany([notice('bad', {}, { itemKey: 'x' })])
  expect(book.tasks).toMatchObject([
    { attempts: 1, result: '자동 처리 실패: 품절 작업 데이터가 올바르지 않습니다' },
  ])
})

test('to-dos without records of their stores or given up too soon are mended, and a damaged file is kept', async () => {
  const { file } = openTasks()
  const old = (taskId: string, more: object) => ({
    taskId,
    state: 'pending',
    result: '',
    notification: notice(taskId),
    ...more,
  })
  const login = '자동 처리 실패: 스마트스토어 로그인이 필요합니다.'
  const written = [
    old('url', {
      state: 'failed',
      result: 'x',
      url: 'https://c',
      notification: notice('url', { storeId: 'a' }),
    }),
    old('oc', { state: 'failed', attempts: 4, result: '자동 처리 실패: 오너클랜 재확인에 실패했습니다' }),
    old('login', { state: 'failed', attempts: 9, result: login }),
    old('other', { state: 'failed', attempts: 9, result: '자동 처리 실패: HTTP 500' }),
  ]
  writeFileSync(file, JSON.stringify(written))
  const { book } = openTasks({ file })
  expect(book.tasks).toMatchObject([
    { state: 'failed', stores: { a: { state: 'pending', result: 'x', url: 'https://c' } } },
    { state: 'pending', attempts: 0, result: '처리 대기' },
    { state: 'pending', attempts: 0, result: '스토어 로그인 후 다시 확인합니다' },
    { state: 'failed', attempts: 9 },
  ])
  expect(book.tasks[0]).not.toHaveProperty('url')

  writeFileSync(file, '{')
  const damaged = openTasks({ file, products: [{ storeId: 'a' }] })
  await damaged.registry.dispatchMany([notice('n')])
  expect(readFileSync(`${file}.corrupt-${START}`, 'utf8')).toBe('{')
})
