import { afterEach, beforeEach, expect, test } from 'vitest'
import type { CollectorStore } from '../../shared/stores/store-record'
import type { OrderLine } from '../../shared/orders/order-line'
import type { OrdersSnapshot, StoreCollection } from '../../shared/orders/snapshot'
import { CodedError } from '../base/errors'
import { type FakeClock, fakeClock } from '../base/fake-clock'
import { recordedLog } from '../diagnostics/recorded-log'
import { unpacedGovernor } from '../market/traffic/unpaced-governor'
import type { MarketOrders } from '../market/orders/market-orders'
import { OrderCollector } from './collector'
import { noSupplier, type OrderSupplier } from './supplier'

const MINUTE = 60_000
const store = (storeId: string, more: Partial<CollectorStore> = {}): CollectorStore => ({
  storeId,
  title: `가게 ${storeId}`,
  marketplaceType: 'naver',
  ...more,
})
const line = (storeId: string, change: Partial<OrderLine> = {}): OrderLine => ({
  storeId,
  storeTitle: `가게 ${storeId}`,
  orderNo: `order-${storeId}`,
  productOrderNo: `line-${storeId}`,
  orderedAt: 1,
  productName: '수건',
  quantity: 1,
  productOrderStatus: 'PAYED',
  category: '신규주문',
  section: 'action',
  receiverTelNo1: '010-0000-0000',
  ...change,
})
const sheetOf = (storeId: string) => ({
  storeId,
  orderNo: `order-${storeId}`,
  receiverName: '김다솜',
  receiverTelNo1: '010-0000-0000',
  receiverTelNo2: '',
  receiverZipCode: '',
  receiverIntegratedAddress: '',
  receiverDisplayBaseAddress: '',
  receiverDisplayDetailAddress: '',
  productOrderMemo: '',
  individualCustomUniqueCode: '',
  products: [],
})

let clock: FakeClock
let collector: OrderCollector
let stores: CollectorStore[]
let listStores: () => Promise<CollectorStore[]>
/** How stores answer; without an entry they are read well. */
let states: Map<string, Partial<StoreCollection>>
/** What was read, one after another. */
let read: string[]
let reading: () => Promise<unknown>
let supplier: OrderSupplier
let published: OrdersSnapshot[]

const naver: MarketOrders = {
  groupOf: ({ storeId }) => storeId.charAt(0),
  async collect({ storeId, title }, { started }) {
    read.push(storeId)
    started()
    await reading()
    const row: StoreCollection = { storeId, title, state: 'ok', ...states.get(storeId) }
    const found = row.state === 'ok' && { orders: [line(storeId)], sheets: [sheetOf(storeId)] }
    return { store: row, orders: [], ...found }
  },
}

beforeEach(() => {
  clock = fakeClock()
  stores = [store('a1'), store('b1'), store('a2')]
  listStores = async () => stores
  states = new Map()
  read = []
  reading = async () => {}
  supplier = noSupplier
  published = []
  collector = new OrderCollector({
    clock,
    governor: unpacedGovernor(clock),
    random: () => 0.5,
    listStores: () => listStores(),
    markets: { naver, toss: naver, st11: naver },
    supplier: {
      enrich: (...run) => supplier.enrich(...run),
      overlay: (order) => supplier.overlay(order),
    },
    publish: () => void published.push(collector.getOrdersSnapshot()),
  })
})
afterEach(() => {
  collector.stop()
  expect(clock.pending()).toBe(0)
})

/** Lets everything happen that waits for no time. */
const settle = () => clock.advance(0)
const snapshot = () => collector.getOrdersSnapshot()
const rows = () => snapshot().stores.map(({ storeId, state }) => `${storeId} ${state}`)
const categories = () => snapshot().orders.map(({ storeId, category }) => `${storeId} ${category}`)

/** Holds every store that is being read until it is called. */
function held() {
  const waiting: (() => void)[] = []
  reading = () => new Promise<void>((resolve) => waiting.push(resolve))
  return async () => {
    waiting.shift()?.()
    await settle()
  }
}

test('the stores of one account are read one after another, and all see the orders without phone numbers', async () => {
  stores.push(store('t1', { marketplaceType: 'toss' }))
  states.set('t1', { state: 'skipped' })
  collector.start()
  expect(published.at(-1)).toMatchObject({ running: false, manualOnly: true, stores: [] })
  const told: (OrdersSnapshot | undefined)[][] = []
  collector.onCollected(() => {
    throw new Error('a listener of its own')
  })
  collector.onCollected((...snapshots) => told.push(snapshots))
  const log = recordedLog()
  collector.refreshOrders()
  await settle()

  expect(read).toEqual(['a1', 'a2', 'b1', 't1'])
  expect(rows()).toEqual(['a1 ok', 'a2 ok', 'b1 ok', 't1 skipped'])
  expect(snapshot()).toMatchObject({ running: false, collectedAt: clock.now(), progress: { phase: 'done' } })
  expect(snapshot().nextRunAt).toBeUndefined()
  expect(JSON.stringify(published)).not.toContain('010-0000-0000')
  expect(collector.getOrderSheet('a1', 'order-a1').receiverTelNo1).toBe('010-0000-0000')
  expect(() => collector.getOrderSheet('a1', 'order-b1')).toThrow('진행 중 주문의 배송지 정보를')
  expect(log.map(({ code }) => code)).toEqual(['LISTENER_FAILED'])
  expect(told).toEqual([[undefined, expect.objectContaining({ collectedAt: clock.now() })]])

  stores = stores.filter(({ storeId }) => storeId !== 'a1')
  collector.refreshOrders()
  await settle()
  expect(rows()).toEqual(['b1 ok', 'a2 ok', 't1 skipped'])
  expect(() => collector.getOrderSheet('a1', 'order-a1')).toThrow()
  expect(told[1]?.[0]).toBe(told[0]?.[1])
})

test('whatever is asked for during a run is done by one run after it', async () => {
  const next = held()
  collector.start()
  collector.refreshStoreOrders(['b1'])
  await settle()
  collector.refreshStoreOrders(['a1'])
  collector.refreshStoreOrders(['a2'])
  await next()
  expect(read).toEqual(['b1', 'a1'])
  for (let time = 0; time < 5; time++) collector.refreshOrders()
  await next()
  await next()
  expect(read.slice(1)).toEqual(['a1', 'a2', 'a1'])
  reading = async () => {}
  await next()
  await next()
  expect(read.slice(3)).toEqual(['a1', 'a2', 'b1'])
})

test('what was confirmed during a run is not undone by it', async () => {
  collector.start()
  collector.refreshOrders()
  await settle()
  const next = held()
  let enriched: () => void = () => {}
  supplier = { ...noSupplier, enrich: () => new Promise((resolve) => (enriched = resolve)) }
  collector.refreshOrders()
  await settle()
  collector.publishConfirmedOrders('a1', ['line-a1'])
  await next()
  await next()
  await next()
  collector.publishConfirmedOrders('b1', ['line-b1'])
  enriched()
  await settle()
  expect(categories().toSorted()).toEqual(['a1 발송대기', 'a2 신규주문', 'b1 발송대기'])

  reading = async () => {}
  supplier = noSupplier
  collector.refreshStoreOrders(['a1'])
  await settle()
  expect(categories()).toContain('a1 신규주문')
})

test('a store that is deleted during a run never comes back', async () => {
  const next = held()
  collector.start()
  collector.refreshOrders()
  await settle()
  collector.clearStoreOrders('a1', true)
  reading = async () => {}
  await next()
  collector.clearStoreOrders('a2')
  collector.refreshStoreOrders(['a1'])
  collector.refreshOrders()
  await settle()
  expect(rows()).toEqual(['b1 ok', 'a2 ok'])
})

test('whoever waits for a store hears only of a reading that began after the call', async () => {
  expect(await collector.refreshStoreOrdersAndWait('a1')).toBe(false)
  const next = held()
  collector.start()
  collector.refreshStoreOrders(['a1'])
  await settle()
  const answers: unknown[] = []
  const wait = (storeId: string) =>
    void collector.refreshStoreOrdersAndWait(storeId).then((well) => answers.push([storeId, well]))
  wait('a1')
  await next()
  // The next reading is outdated as well, by somebody who waits for nothing.
  collector.publishConfirmedOrders('a1', ['line-a1'])
  await next()
  expect(answers).toEqual([])
  await next()
  expect(answers).toEqual([['a1', true]])

  states.set('b1', { state: 'error' })
  wait('b1')
  wait('unknown')
  await settle()
  await next()
  expect(answers.slice(1)).toEqual([
    ['b1', false],
    ['unknown', false],
  ])
  wait('a1')
  await settle()
  collector.stop()
  await settle()
  expect(answers.slice(3)).toEqual([['a1', false]])
})

test('a store for which somebody waits goes before all others, and is read once', async () => {
  collector.start()
  stores.push(store('c1'), store('d1'))
  const next = held()
  collector.refreshOrders()
  await settle()
  const answers: unknown[] = []
  // One that is still to come, and one that is being read just now.
  for (const storeId of ['d1', 'a1']) {
    void collector.refreshStoreOrdersAndWait(storeId).then((well) => answers.push([storeId, well]))
  }
  // A person wants to see this one.
  collector.refreshStoreOrdersNext('c1')
  await next()
  expect(answers).toEqual([])
  await next()
  await next()
  await next()
  expect(answers).toEqual([
    ['a1', true],
    ['d1', true],
  ])
  reading = async () => {}
  await next()
  expect(read).toEqual(['a1', 'a1', 'c1', 'd1', 'a2', 'b1'])
  expect(snapshot().running).toBe(false)
})

test('a store is collected once after the last of several actions', async () => {
  collector.start()
  collector.refreshStoreOrdersLater('a1')
  await clock.advance(20_000)
  collector.refreshStoreOrdersLater('a1')
  await clock.advance(29_999)
  expect(read).toEqual([])
  await clock.advance(MINUTE)
  expect(read).toEqual(['a1'])
  collector.refreshStoreOrdersLater('a1')
  collector.refreshOrders()
  await clock.advance(MINUTE)
  expect(read).toEqual(['a1', 'a1', 'a2', 'b1'])
})

test('nobody waits for a store that is logged out or deleted meanwhile', async () => {
  const answers: boolean[] = []
  const wait = () => void collector.refreshStoreOrdersAndWait('a1').then((well) => answers.push(well))
  const next = held()
  collector.start()
  wait()
  await settle()
  collector.clearStoreOrders('a1')
  await settle()
  expect(answers).toEqual([false])
  wait()
  await next()
  collector.clearStoreOrders('a1', true)
  wait()
  await settle()
  expect(answers).toEqual([false, false, false])
})

test('after a stop nothing of the old run is seen again, and a new one need not wait for it', async () => {
  const next = held()
  collector.start()
  collector.refreshOrders()
  await settle()
  collector.stop()
  expect(snapshot()).toEqual({ running: false, lookbackDays: 30, stores: [], orders: [], manualOnly: true })
  collector.start()
  reading = async () => {}
  collector.refreshStoreOrders(['b1'])
  await settle()
  const seen = snapshot()
  await next()
  expect(snapshot()).toBe(seen)
  expect(rows()).toEqual(['b1 ok'])
})

test('the computer that does the automatic work collects every hour, and failed stores earlier', async () => {
  collector.setAuto(true)
  expect(published).toEqual([])
  collector.start()
  expect(snapshot()).toMatchObject({ manualOnly: false, nextRunAt: clock.now() + 30_000 })
  states.set('b1', { state: 'error' })
  states.set('a2', { state: 'logged-out' })
  await clock.advance(30_000)
  const retryAt = clock.now() + 3 * MINUTE
  expect(snapshot().nextRunAt).toBe(retryAt)
  expect(snapshot().stores.map((row) => row.retryAt)).toEqual([undefined, undefined, retryAt])
  await clock.advance(9 * MINUTE)
  expect(read).toEqual(['a1', 'a2', 'b1', 'b1', 'b1'])
  states.clear()
  await clock.advance(12 * MINUTE)
  read = []
  await clock.advance(39 * MINUTE - 1)
  expect(read).toEqual([])
  await clock.advance(1)
  expect(read).toEqual(['a1', 'a2', 'b1'])

  await clock.advance(10 * MINUTE)
  collector.refreshOrdersAfterWake(MINUTE)
  read = []
  await clock.advance(MINUTE)
  expect(read).toHaveLength(3)
  collector.setAuto(false)
  expect(snapshot()).toMatchObject({ manualOnly: true, nextRunAt: undefined })
  expect(clock.pending()).toBe(0)
  collector.refreshOrdersAfterWake(MINUTE)
  expect(clock.pending()).toBe(0)
})

test.each([true, false])(
  'a list of stores that cannot be read takes no orders (automatic: %s)',
  async (auto) => {
    collector.setAuto(auto)
    collector.start()
    collector.refreshOrders()
    await settle()
    const listed = listStores
    listStores = () => Promise.reject(new Error('offline'))
    const log = recordedLog()
    collector.refreshOrders()
    await settle()
    const failure = '스토어 목록을 가져오지 못해 주문을 새로 읽지 못했습니다.'
    expect(snapshot()).toMatchObject({ failure, running: false })
    expect(rows()).toEqual(['a1 ok', 'a2 ok', 'b1 ok'])
    expect(snapshot().orders).toHaveLength(3)
    expect(collector.getOrderSheet('a1', 'order-a1')).toMatchObject({ receiverName: '김다솜' })
    expect(log).toMatchObject([{ code: 'COLLECT_FAILED', message: '주문 수집 실패: offline' }])

    listStores = listed
    read = []
    await clock.advance(3 * MINUTE)
    expect(read).toEqual(['a1', 'a2', 'b1'])
    expect(snapshot().failure).toBeUndefined()
  },
)

test('a marketplace that cannot be asked fails only its own stores', async () => {
  stores.push(store('t1', { marketplaceType: 'toss' }))
  reading = async () => {
    if (read.at(-1) === 'a2') throw new CodedError('MARKET_LANE_WAIT', '다른 작업이 끝나지 않았습니다.')
  }
  collector.start()
  collector.refreshOrders()
  await settle()
  expect(rows()).toEqual(['a1 ok', 'a2 error', 'b1 ok', 't1 ok'])
  expect(snapshot().stores[1]?.message).toBe('다른 작업이 끝나지 않았습니다.')
})

test('what a store has shown stays to be seen while it cannot be read, and counts for nobody', async () => {
  const seen = () => snapshot().earlier?.map(({ storeId }) => storeId)
  states.set('a1', { collectedAt: 7 })
  collector.start()
  collector.refreshOrders()
  await settle()
  expect(seen()).toEqual([])
  for (const state of ['error', 'logged-out'] as const) {
    states.set('a1', { state })
    collector.refreshStoreOrders(['a1'])
    await settle()
    expect([seen(), categories()]).toEqual([['a1'], ['a2 신규주문', 'b1 신규주문']])
    expect(snapshot().stores.find(({ storeId }) => storeId === 'a1')).toMatchObject({ state, readAt: 7 })
  }
  states.clear()
  collector.refreshOrders()
  await settle()
  expect([seen(), categories().length]).toEqual([[], 3])
  collector.clearStoreOrders('a1')
  expect([seen(), categories().length]).toEqual([[], 2])
})

test('whoever buys gets the receiver as the marketplace knows them now', async () => {
  collector.start()
  collector.refreshOrders()
  await settle()
  naver.renewSheet = async (sheet) => ({ ...sheet, receiverName: '이한울' })
  await collector.renewOrderSheet('a1', 'order-a1')
  naver.renewSheet = undefined
  expect(collector.getOrderSheet('a1', 'order-a1').receiverName).toBe('이한울')
  await expect(collector.renewOrderSheet('a1', 'unknown')).rejects.toThrow('다시 수집')
})

test('what the supplier knows is laid over lines, whenever it is found', async () => {
  const ordered = new Set<string>()
  supplier = {
    async enrich(_stores, collected) {
      for (const { store: row, orders } of collected) {
        row.ownerclan = { state: 'error', message: 'busy' }
        for (const order of orders) order.ownerclan = { state: 'not-ordered', linkCount: 0 }
      }
    },
    overlay(order) {
      if (ordered.has(order.storeId)) order.ownerclan = { state: 'ordered', linkCount: 1 }
    },
  }
  collector.start()
  collector.refreshStoreOrders(['a1', 'b1'])
  await settle()
  expect(categories()).toEqual(['a1 발주대기', 'b1 발주대기'])
  expect(snapshot().stores[0]?.ownerclan).toMatchObject({ state: 'error' })
  ordered.add('b1')
  collector.publishOwnerclanOrderState()
  expect(published.at(-1)?.orders.map(({ category }) => category)).toEqual(['발주대기', '발주완료'])
})

test('a line keeps its purchase while the stores are read again, until the supplier has been asked', async () => {
  let state: 'ordered' | 'not-ordered' | 'error' = 'ordered'
  let answer: () => void = () => {}
  supplier = {
    ...noSupplier,
    async enrich(_stores, collected) {
      await new Promise<void>((resolve) => (answer = resolve))
      for (const order of collected.flatMap(({ orders }) => orders)) order.ownerclan = { state, linkCount: 0 }
      for (const row of collected) row.store.ownerclan = { state: 'ok', fetchedAt: clock.now() }
    },
  }
  const shown = () => [...categories(), snapshot().stores[0]?.ownerclan?.fetchedAt]
  const read = async () => {
    collector.refreshStoreOrders(['a1'])
    await settle()
    const early = shown()
    answer()
    await settle()
    return [...early, ...shown()]
  }
  collector.start()
  const begun = clock.now()
  expect(await read()).toEqual(['a1 신규주문', undefined, 'a1 발주완료', begun])
  state = 'error'
  expect(await read()).toEqual(['a1 발주완료', begun, 'a1 발주완료', begun])
  state = 'not-ordered'
  await clock.advance(MINUTE)
  // Automatic ordering goes on meanwhile.
  expect(await read()).toEqual(['a1 발주완료', begun, 'a1 발주대기', begun + MINUTE])
})

test('a purchase that matches orders of two stores is doubtful, whichever store is read again', async () => {
  supplier = {
    ...noSupplier,
    async enrich(_stores, collected) {
      const links = [{ purchaseId: 'OC-1', matchMethod: 'heuristic' as const }]
      for (const order of collected.flatMap(({ orders }) => orders)) {
        order.ownerclan = { state: 'review', method: 'heuristic', linkCount: 1, links }
      }
    },
  }
  collector.start()
  for (const storeId of ['a1', 'b1', 'a1']) {
    collector.refreshStoreOrders([storeId])
    await settle()
  }
  expect(snapshot().orders.map(({ ownerclan }) => ownerclan?.state)).toEqual(['suspect', 'suspect'])
})
