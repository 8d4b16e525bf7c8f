/*
 * Drives `TossCatchUp` tick by tick through a world in memory and checks which to-dos it hands
 * over after the pause. The tests change the world between ticks: the catalog, the pool of
 * prepared products, the supplier's answers and whether to-dos still wait. Progress is kept in a
 * real file in a temporary folder, so opening a second instance on it plays a restart of the
 * application. The last tests ask which tasks are held back, and for how long.
 */
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import type { ServerNotification } from '../../../shared/notices/server-notification'
import type { OwnerclanItem } from '../../../shared/ownerclan/purchase-record'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import { preparedProduct, productOptions } from '../../../shared/products/testing'
import { HOUR, MINUTE } from '../../../shared/base/time'
import type { Store } from '../../../shared/stores/store-record'
import { TOSS_PAUSED_SINCE } from '../../../shared/toss/pause'
import { CodedError } from '../../base/errors'
import { fakeClock } from '../../base/fake-clock'
import { recordedLog } from '../../diagnostics/recorded-log'
import type { AskedTask } from '../../market/products/product-edits'
import { TossCatchUp } from './catch-up'

const store: Store = { storeId: 's', title: '', marketplaceType: 'toss', managedBy: 'app' }
const keyOf = (index: number) => `W${String(index).padStart(6, '0')}`

/**
 * What surrounds the catching up. The callbacks read `world` when they are called, so a change
 * made between two ticks counts from the next one.
 */
interface World {
  clock: ReturnType<typeof fakeClock>
  backendTime: number
  /**
   * Undefined stands for a catalog that is not built yet, which differs from an empty one.
   */
  itemKeys: string[] | undefined
  pool: Map<string, PreparedProduct>
  /**
   * An `Error` is thrown as a failed request, and a key that is missing gives undefined, a
   * supplier without an answer.
   */
  items: Map<string, OwnerclanItem | Error>
  asked: string[]
  notices: ServerNotification[]
  isPending: boolean
  ran: string[]
  dispatch: () => void
}
let world: World
let log: DiagLogInput[]
let file: string
let catchUp: TossCatchUp

/**
 * Each call makes a new instance on the same `file`, so it starts from what the one before it has
 * saved.
 */
const opened = (isPaused?: boolean) =>
  new TossCatchUp({
    clock: world.clock,
    backendTime: () => world.backendTime,
    isPaused,
    file,
    catalog: { isBuilt: () => world.itemKeys !== undefined, itemKeys: () => world.itemKeys },
    // Ids without a product are left out of the answer, not returned as gaps.
    productsByIds: async (ids) => ids.flatMap((id) => world.pool.get(id) ?? []),
    async ocItem(_, itemKey) {
      world.asked.push(itemKey)
      const item = world.items.get(itemKey)
      if (item instanceof Error) throw item
      return item
    },
    async dispatch(notices) {
      // Runs before the notices are recorded, so when it throws, none of the batch counts as
      // handed over.
      world.dispatch()
      world.notices.push(...notices)
    },
    // The prefix must be the one that the ids of this store's notices begin with. With another one
    // the store would look finished too early.
    isPending: (prefix) => world.isPending && prefix === 'toss-catchup:s:',
    // The Naver store must be left alone, so no notice or run for 'n' may appear.
    listStores: async () => [store, { ...store, storeId: 'n', marketplaceType: 'naver' }],
    automationOwner: () => true,
    isBusy: () => false,
    isLoggedIn: async () => true,
    runTasks: async (storeId) => void world.ran.push(storeId),
  })

beforeEach(() => {
  world = {
    clock: fakeClock(),
    backendTime: 0,
    itemKeys: [],
    pool: new Map(),
    items: new Map(),
    asked: [],
    notices: [],
    isPending: false,
    ran: [],
    dispatch: () => {},
  }
  log = recordedLog()
  file = join(mkdtempSync(join(tmpdir(), 'catch-up-')), 'toss-catch-up.json')
  catchUp = opened()
})

/** The catalog has this product, and the pool too. */
function sells(itemKey: string, change: Partial<PreparedProduct> = {}) {
  world.itemKeys?.push(itemKey)
  world.pool.set(itemKey, preparedProduct({ productId: itemKey, updatedAt: TOSS_PAUSED_SINCE, ...change }))
}
const keysOf = () => world.notices.map(({ payload }) => Object(payload).itemKey)

test('only what may have changed since the pause becomes a to-do, what is sold out first', async () => {
  const options = productOptions(['색상'], { 빨강: [10_000, 5] })
  // One millisecond before the pause began, so nothing is due. The others carry the very start of
  // the pause, which already counts as changed.
  sells(keyOf(1), { updatedAt: TOSS_PAUSED_SINCE - 1 })
  sells(keyOf(2), { options, title: '컵' })
  sells(keyOf(3), { status: 'outofstock', options })
  // The supplier is asked about the next three: this status does not say why the product stopped,
  // the following one has no usable price, and the sixth is not in the pool at all.
  sells(keyOf(4), { status: 'invalid' })
  sells(keyOf(5), { price: Number.NaN })
  // 'other' is in the catalog but must not count: the log below speaks of a list of 6.
  world.itemKeys?.push(keyOf(6), 'other')
  // The numeric key must come out as the text '7', as notices carry option keys as text.
  const live = { status: 'soldout', price: 5, options: [{ key: 7, quantity: 0, price: 5 }] }
  for (const key of [4, 5, 6]) world.items.set(keyOf(key), live)
  // This computer's clock is fast.
  world.backendTime = world.clock.now() - MINUTE
  await catchUp.tick()
  const oc = { status: 'available', price: 13_240, shippingFee: 3000 }
  // The order matters: sold out first, then what the supplier was asked about, then plain changes.
  // An answer of 'soldout' from the supplier still goes out as 'product.price', with the state in
  // `ocStatus`.
  expect(world.notices).toMatchObject([
    {
      type: 'product.soldout',
      payload: { ocStatus: 'soldout', soldOutOptions: [{ attributes: [{ name: '색상', value: '빨강' }] }] },
    },
    ...[4, 5, 6].map((key) => ({
      type: 'product.price',
      payload: { itemKey: keyOf(key), ocStatus: 'soldout', oc: { options: [{ key: '7' }] } },
    })),
    {
      notificationId: expect.stringMatching(/^toss-catchup:s:W000002:\d+$/),
      createdAt: world.backendTime,
      type: 'product.price',
      storeId: 's',
      title: '토스쇼핑 상품 동기화(재개 확인): 컵',
      payload: {
        market: 'toss',
        ocStatus: 'available',
        oc: { ...oc, options: [{ key: 'A1', quantity: 5 }] },
      },
    },
  ])
  expect(world.notices.at(-1)?.payload).not.toHaveProperty('soldOutOptions')
  expect([catchUp.isCompleted('s'), world.ran]).toEqual([true, ['s']])
  expect(log[0]?.message).toContain('목록 6개 중 품절 1개 · 가격·옵션 확인 1개 · 오너클랜 재확인 3개')
  // The store is done, so another tick must not hand over the same five again.
  await catchUp.tick()
  expect(world.notices).toHaveLength(5)
})

// Of 120 products the first tick hands over 50. The second fails and hands over none, and after
// the restart two ticks bring the other 69, as one of the 70 left has dropped out.
test('a few at a time, and an application that ends in between asks for none too few', async () => {
  for (let index = 0; index < 120; index++) sells(keyOf(index))
  await catchUp.tick()
  expect(world.notices).toHaveLength(50)
  world.dispatch = () => {
    throw new Error('the disk is full')
  }
  // The tick itself does not reject when handing over fails.
  await catchUp.tick()
  catchUp = opened()
  world.dispatch = () => {}
  await catchUp.tick()
  // One of these changes back before its turn.
  world.pool.get(keyOf(119))!.updatedAt = 0
  await catchUp.tick()
  // No key is missing and none comes twice, although a batch failed and the application was opened
  // anew.
  expect(keysOf()).toEqual(Array.from({ length: 119 }, (_, index) => keyOf(index)))
  // The last part of the id is the start of the run. It must survive the restart, or a product
  // could get a second to-do under another id.
  expect(new Set(world.notices.map(({ notificationId }) => notificationId.split(':').at(-1))).size).toBe(1)
  expect(catchUp.isCompleted('s')).toBe(true)
})

test('a supplier that cannot be reached gives no product up, but one without an answer does', async () => {
  // Neither key is in the pool, so both have to be asked for at the supplier.
  world.itemKeys = [keyOf(1), keyOf(2)]
  world.items.set(keyOf(1), new CodedError('X', '', { cls: 'network' }))
  for (let tick = 0; tick < 5; tick++) {
    await catchUp.tick()
  }
  const asked = (key: number) => world.asked.filter((itemKey) => itemKey === keyOf(key)).length
  // A network error is tried again with each of the five ticks and keeps the store open. The
  // product without an answer is asked for three times, then given up and named in the log.
  expect([asked(1), asked(2), catchUp.isCompleted('s')]).toEqual([5, 3, false])
  expect(log.find(({ code }) => code === 'CATCH_UP_UNRESOLVED')?.message).toMatch(/상품 1개.*: W000002$/)
  // Once the supplier answers, the product gets its to-do, and the one given up does not hold the
  // store back.
  world.items.set(keyOf(1), { status: 'available', price: 5 })
  await catchUp.tick()
  expect([keysOf(), catchUp.isCompleted('s')]).toEqual([[keyOf(1)], true])
})

test('a store is done only when none of its to-dos waits', async () => {
  sells(keyOf(1))
  world.isPending = true
  await catchUp.tick()
  // The to-do is already handed over here, but while it waits the store is not done and its tasks
  // are not run.
  expect([catchUp.isCompleted('s'), world.ran]).toEqual([false, []])
  world.isPending = false
  await catchUp.tick()
  // Still one notice: the second tick finishes the store without handing the to-do over again.
  expect([catchUp.isCompleted('s'), world.notices.length]).toEqual([true, 1])
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ version: 1, stores: { s: { queue: [] } } })
  // A new instance knows it from the file, without a tick.
  expect(opened().isCompleted('s')).toBe(true)
})

test('to-dos wait for the catalog, and for the catching up an hour at most', async () => {
  const obstacle = (task: AskedTask) => catchUp.obstacle('s', task)?.result
  // `own` has the id of a catch-up to-do and so must not wait for the catching up that it is part
  // of.
  const [own, other] = [{ taskId: 'toss-catchup:s:W1:1' }, { taskId: 'x' }]
  const soldOut = { ...other, isSoldOut: true }
  const pending = '토스쇼핑 상품을 오너클랜 최신 상태로 맞추는 중입니다'
  // With the catalog there, an ordinary task waits, while a sold-out one goes ahead.
  expect([own, other, soldOut].map(obstacle)).toEqual([undefined, pending, undefined])
  // At 59 minutes the task is still held, and at exactly 60 it is let go.
  await world.clock.advance(HOUR - MINUTE)
  expect(obstacle(other)).toBe(pending)
  await world.clock.advance(MINUTE)
  expect(obstacle(other)).toBeUndefined()
  // The hour is over by now, yet without a catalog even catch-up and sold-out tasks wait. A task
  // started by hand is the one that passes.
  world.itemKeys = undefined
  const unknown = '토스쇼핑 상품 목록을 준비하는 중입니다'
  expect([own, other, soldOut].map(obstacle)).toEqual([unknown, unknown, unknown])
  expect(obstacle({ ...other, manual: true })).toBeUndefined()
})

test('during the pause to-dos are skipped, and no store is done with them', async () => {
  sells(keyOf(1))
  // Shares its file with `catchUp`, so anything the paused tick had marked as done would be
  // missing from the later one.
  const paused = opened(true)
  expect(paused.obstacle('s', { taskId: 'toss-catchup:s:W1:1' })).toMatchObject({ state: 'skipped' })
  await paused.tick()
  await catchUp.tick()
  // The single key comes from the second tick, which shows that the paused one neither handed it
  // over nor used it up.
  expect([paused.isCompleted('s'), keysOf()]).toEqual([false, [keyOf(1)]])
})
