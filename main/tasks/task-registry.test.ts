import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { DAY, HOUR, MINUTE } from '../../shared/base/time'
import type { DiagLogInput } from '../../shared/diagnostics/log-record'
import { CodedError } from '../base/errors'
import { CenterLockError } from '../market/center/center-slot-lock'
import { InspectionPendingError } from '../market/products/product-edits'
import { configureDiagnostics } from '../diagnostics/diag'
import { recordedLog } from '../diagnostics/recorded-log'
import { ITEM, lostLogin, notice, oc, openTasks, price, refusal, START, unchanged } from './testing'

let log: DiagLogInput[]
beforeEach(() => {
  log = recordedLog()
})
afterEach(() => configureDiagnostics())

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
  // Before the work, and after it.
  expect(saves()).toBe(2)

  await registry.retry()
  expect([changes(), saves()]).toEqual([[], 2])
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
  expect([changes(), saves() - before]).toEqual([['sync a 1 100', 'pause a 1'], 1])
  await expect(registry.dispatchMany([notice('new', {}, { itemKey: 'WAAAAAA' })])).rejects.toThrow()
})

test('a product that no store has leaves no trace, and no center is asked', async () => {
  const { registry, book, state, calls } = openTasks({ products: [{ storeId: 'a' }] })
  state.without.add('a')
  await registry.dispatchMany([notice('n')])
  expect([book.tasks, calls()]).toEqual([[], ['stores ']])
})

const codes = Array.from({ length: 5 }, (_, index) => `WAAAA0${index}`)
const ofCodes = (...wanted: number[]) => wanted.map((index) => ({ storeId: 'a', itemKey: codes[index] }))

test('a sold-out product does not wait for price changes that came before, and all leave the store in one go', async () => {
  const { registry, next, changes } = openTasks({ products: ofCodes(0, 1, 2, 3, 4) })
  const soldOut = (index: number) => notice(`sold ${index}`, {}, { itemKey: codes[index] })
  let end = () => {}
  next.sync = [new Promise((resolve) => (end = () => resolve({ ...unchanged, changed: true })))]
  const prices = [0, 1, 2].map((index) => price(`price ${index}`, START, 100, {}, { itemKey: codes[index] }))
  expect(registry.take(prices)).toEqual([true, true, true])
  while (next.sync.length > 0) await Promise.resolve()
  registry.take([soldOut(3), soldOut(4)])
  end()
  await registry.worked()
  expect(changes()).toEqual(['sync a 1 100', 'delete a 4,5', 'sync a 2 100', 'sync a 3 100'])
})

test('the price changes of one store follow each other', async () => {
  const products = ['a', 'b', 'a', 'b'].map((storeId, index) => ({ storeId, itemKey: codes[index] }))
  const { registry, changes } = openTasks({ stores: { a: 'naver', b: 'naver' }, products })
  const prices = products.map(({ itemKey }, index) => price(`price ${index}`, START, 100, {}, { itemKey }))
  await registry.dispatchMany(prices)
  expect(changes()).toEqual(['sync a 1 100', 'sync a 3 100', 'sync b 2 100', 'sync b 4 100'])
})

test('what the supplier has again right before the deletion stays and follows the newer notice', async () => {
  const { registry, state, changes, rows } = openTasks({ products: ofCodes(0, 1) })
  const at = { createdAt: START - 9 }
  state.lookForNotices = async () => {
    registry.take([price('restocked', START, 300, {}, { itemKey: codes[0] })])
  }
  await registry.dispatchMany(codes.slice(0, 2).map((itemKey) => notice(itemKey, at, { itemKey })))
  await registry.worked()
  expect(changes()).toEqual(['delete a 1,2', 'sync a 1 300'])
  expect(rows.map(({ id }) => id)).toEqual(['1'])
})

test('while newer notices cannot be read, what is sold out only goes off sale', async () => {
  const { registry, book, state, changes } = openTasks({ products: [{ storeId: 'a' }] })
  const look = state.lookForNotices
  state.lookForNotices = () => Promise.reject(new CodedError('NOTICES_UNREAD', '미뤘습니다'))
  await registry.dispatchMany([notice('n')])
  expect(changes()).toEqual(['zeroStock a 1'])
  expect(book.tasks).toMatchObject([{ state: 'pending', attempts: 0, result: '미뤘습니다' }])
  state.lookForNotices = look
  await registry.retry()
  expect([changes(), book.tasks[0]?.state]).toEqual([['delete a 1'], 'done'])
})

test('a search that comes empty closes nothing while the catalog knows the products', async () => {
  const products = [{ storeId: 'a' }, { storeId: 'a', itemKey: 'WAAAAAA' }]
  const { registry, state, next, changes, rows } = openTasks({ products })
  state.listed.add('a')
  next.find = [new Map(), new Map()]
  await registry.dispatchMany([notice('one'), notice('two', {}, { itemKey: 'WAAAAAA' })])
  expect(rows).toEqual([])
  expect(changes()).toEqual(['number a', 'delete a 1,2'])
})

test('a search that comes empty after a deletion leaves nothing on sale', async () => {
  const { registry, book, next, changes } = openTasks({ products: [{ storeId: 'a', sold: true }] })
  next.find = [undefined, new Map()]
  await registry.dispatchMany([notice('n')])
  expect(changes()).toEqual(['delete a 1', 'number a', 'zeroStock a 1'])
  expect(book.tasks[0]?.result).toContain('삭제 0개, 판매 이력으로 품절(재고 0) 1개')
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
    await registry.retry()
  }
  expect(book.tasks).toMatchObject([{ state: 'pending', attempts: 0, result }])
  expect(changes()).toEqual([])
  if (why === 'other') expect(saves()).toBe(2)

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
    await clock.advance((waits.at(-1) ?? 0) * HOUR)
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

test.each([
  { what: 'what is sold out', of: notice, wait: '15분', ms: HOUR / 4 },
  {
    what: 'a new price',
    of: (id: string, more: object, payload: object) => price(id, START, 100, more, payload),
    wait: '1시간',
    ms: HOUR,
  },
])('while a center is down, $what uses up no try, and most to-dos wait without asking', async (kind) => {
  const { registry, book, next, clock, calls } = openTasks({ products: ofCodes(0, 1, 2, 3, 4) })
  const down = () => new CodedError('HTTP', 'HTTP 503', { cls: 'upstream' })
  const isDown = Array.from({ length: 400 }, down)
  next.find = isDown
  registry.take(codes.map((itemKey) => kind.of(itemKey, {}, { itemKey })))
  await registry.worked()
  expect(calls().filter((call) => call.startsWith('find'))).toHaveLength(3)
  expect(book.tasks.map(({ attempts }) => attempts)).toEqual([1, 1, 0, 0, 0])
  for (let poll = 0; poll < 96; poll++) {
    await clock.advance(HOUR / 12)
    await registry.retry()
  }
  expect(book.attention()[0]?.result).toContain(`HTTP 503 — ${kind.wait} 뒤 자동으로 다시 시도합니다`)
  isDown.length = 0
  await clock.advance(kind.ms)
  await registry.retry()
  expect(book.tasks.map((task) => task.state)).toEqual(codes.map(() => 'done'))
})

test('what Toss inspects goes off sale soon after the inspection, however long that takes', async () => {
  const { registry, book, next, clock } = openTasks({
    stores: { t: 'toss' },
    products: [{ storeId: 't', sold: true }],
  })
  const inspected = () =>
    new InspectionPendingError('TOSS_INSPECTION_PENDING', '검수 중입니다', { cls: 'business' })
  const isInspected = Array.from({ length: 1000 }, inspected)
  next.zeroStock = isInspected
  await registry.dispatchMany([notice('n')])
  for (let hour = 0; hour < 40; hour++) {
    await clock.advance(HOUR)
    await registry.retry()
  }
  isInspected.length = 0
  await clock.advance(HOUR / 4)
  await registry.retry()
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

test.each([
  [
    'wants to be left alone',
    () => new CodedError('MARKET_COOLDOWN', '14:30까지 멈춥니다.', { cls: 'upstream' }),
  ],
  ['is busy with other work', () => new CenterLockError()],
])('while the marketplace %s its stores wait, and nothing counts as a failure', async (_, paused) => {
  const { registry, book, next, calls } = openTasks({ products: [{ storeId: 'a' }] })
  next.find = [paused(), paused(), paused()]
  await registry.dispatchMany([notice('one'), notice('two', {}, { itemKey: 'WAAAAAA' })])
  calls()
  await registry.retry()
  expect(calls().filter((call) => call.startsWith('find'))).toHaveLength(1)
  await registry.retry()
  const waiting = { state: 'pending', attempts: 0, result: paused().message }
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
  const { registry, book, state, changes, snapshots } = openTasks({ products })
  state.standing = () => (snapshots.length === 0 ? 'owner' : 'other')
  const other = notice('two', { type: 'product.price' }, { ...oc(200), itemKey: 'WAAAAAA' })
  await registry.dispatchMany([price('one', START, 100), other])
  expect(changes()).toEqual(['sync a 1 100'])
  expect(book.tasks.map(({ state: own }) => own)).toEqual(['done', 'pending'])
})

test('notices that came while the computer was off are carried out after a restart, too', async () => {
  const first = openTasks({ products: [{ storeId: 'a' }] })
  const { file, clock } = first
  first.state.loggedOut.add('a')
  const createdAt = START - 3 * DAY
  const changed = price('price', createdAt, 100, {}, { itemKey: 'WAAAAAA' })
  await first.registry.dispatchMany([notice('soldout', { createdAt }), changed])
  await clock.advance(DAY - MINUTE)
  const { book, registry, state, changes } = openTasks({ file, clock, products: [{ storeId: 'a' }] })
  state.loggedOut.add('a')
  await registry.retry()
  expect(book.tasks).toHaveLength(2)
  // A price will have changed again by then. What is sold out must leave the shop.
  await clock.advance(2 * MINUTE)
  await registry.retry()
  expect(book.tasks.map(({ taskId }) => taskId)).toEqual(['soldout'])
  expect(log).toContainEqual(expect.objectContaining({ code: 'TASK_EXPIRED_PENDING', storeId: 'a' }))
  await clock.advance(5 * DAY)
  state.loggedOut.clear()
  await registry.retry()
  expect(changes()).toEqual(['delete a 1'])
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
  while (next.stores.length > 0) await Promise.resolve()
  await registry.retryStore('a')
  expect(book.tasks).toMatchObject([{ state: 'pending' }])
  end()
  await batch
})

test('a notice to a store that is not ours waits for it, one to all is done when there is none', async () => {
  const { registry, book } = openTasks({ stores: {} })
  await registry.dispatchMany([notice('all'), notice('one', { storeId: 'new' })])
  expect(book.tasks).toMatchObject([{ state: 'pending' }, { state: 'pending' }])
  await registry.retry()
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
