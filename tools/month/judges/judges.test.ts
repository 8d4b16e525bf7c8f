import { closeSync, openSync } from 'node:fs'
import { HOUR } from '../../../shared/base/time'
import type { MarketArea } from '../../../shared/market/marketplace'
import { beforeEach, expect, test, vi } from 'vitest'
import { buyFor } from '../../../stand-ins/bought-goods'
import { claim, dispatch, type Order } from '../../../stand-ins/orders/order'
import { st11Store, stores, tossStore } from '../../../stand-ins/seed'
import { SimulatedTime } from '../../simulated/time'
import { Court } from '../court'
import { openWorld, type World } from '../world'
import { DutyJudge } from './duty'
import { judgeBalance } from './balance'
import { judgeCalls } from './calls'
import type { Finding } from './finding'
import { judgeOptions } from './options'
import { judgeOrders } from './orders'
import { ProcessJudge } from './process'
import { ProductJudge } from './products'
import { judgePurchases } from './purchases'
import { judgeQuestions } from './questions'
import { RequestJudge } from './requests'

const [living, , doriStore] = stores
let world: World
let order: Order
beforeEach(() => {
  const time = new SimulatedTime(Date.now() + 1000)
  world = openWorld(1, time, () => {})
  order = world.smartstore.orders.addPaid(living.naverAccountId, time.now())
  const [goods] = [...world.warehouse.items.values()].filter(({ options }) => options.length === 0)
  if (!goods) throw new Error('The supplier has nothing without options')
  const { key: code, name, price: cost } = goods
  Object.assign(order, { goods: { code, name, cost, price: 2 * cost, productNo: '1' }, option: null })
})

const texts = (findings: Iterable<Finding>) => [...findings].map(({ text }) => text.replace(/: \d+$/, ''))
const buyer = () => order.purchase.buyer
const buy = () => buyFor(world.warehouse, living, order.purchase, [order], order.purchase.orderNo)
const judged = (told = false) => texts(judgeOrders(world, world.time.now(), () => told))

test.each<[string, () => unknown, string[]]>([
  ['nobody has bought it', () => {}, ['neither bought nor told']],
  ['it was bought', () => buy(), []],
  ['it was bought again', () => (buy(), buy()), ['bought twice']],
  [
    'the supplier has cancelled',
    () => buy().forEach((purchase) => world.warehouse.advance(purchase, 'cancelled')),
    ['cancelled by the supplier, and not told'],
  ],
  [
    'its parcel has left',
    () => buy().forEach((purchase) => world.warehouse.advance(purchase, 'shipped')),
    ['not dispatched although its parcel is on its way'],
  ],
  [
    'it got the number of another parcel',
    () => (buy(), dispatch(order, 'CJGLS', '123', world.time.now())),
    ['dispatched without its own parcel'],
  ],
  [
    'the buyer has cancelled it',
    () => (buy(), claim(order, 'CANCEL', world.time.now()), (order.status = 'CANCELED')),
    ['cancelled, but paid without a word', 'a wish to cancel without an answer'],
  ],
])('an order: %s', (_, happen, expected) => {
  happen()
  expect(judged()).toEqual(expected)
  const grave = ['bought twice', 'dispatched without its own parcel']
  expect(judged(true)).toEqual(expected.filter((text) => grave.includes(text)))
})

function choose(bought: string, ordered: string) {
  const [product] = world.warehouse.purchases.at(-1)?.products ?? []
  product?.itemOptionInfo.optionAttributes.push({ name: '색상', value: bought })
  order.option = `색상: ${ordered}`
}

test.each<[string, () => unknown, string[]]>([
  ['as it was ordered', () => buy(), []],
  [
    'for another buyer',
    () => (order.purchase.buyer = { ...buyer(), door: '1호' }),
    ['sent to somebody else'],
  ],
  ['of another colour', () => choose('화이트', '그레이'), ['another option than was chosen']],
  ['too dear', () => (order.goods = { ...order.goods, price: 100 }), ['bought at a loss']],
  ['for nobody', () => (order.purchase.orderNo = '1'), ['bought for no order']],
])('a purchase: %s', (_, change, expected) => {
  const since = Date.now()
  buy()
  change()
  const found = texts(judgePurchases(world, since)).map((text) => text.replace(/: OC.*/, ''))
  expect(found).toEqual(expected)
})

const KEPT = 'the supplier keeps too much money for goods that no buyer has got'
test.each<[string, () => unknown, string[]]>([
  ['for an open order', () => buy(), []],
  ['that came back', () => buy().forEach((one) => world.warehouse.advance(one, 'cancelled')), []],
  [
    'for what the buyer has cancelled',
    () => (buy(), (order.status = 'CANCELED')),
    ['is needed by nobody, and nobody cancels it', KEPT],
  ],
  ['twice', () => (buy(), buy()), ['is needed by nobody, and nobody cancels it', KEPT]],
  [
    'from the account of another store',
    () => buyFor(world.warehouse, doriStore, order.purchase, [order], order.purchase.orderNo),
    [`was paid from the account of another store`],
  ],
])('money that was paid %s', (_, pay, expected) => {
  const item = world.warehouse.itemFor(order.goods)
  if (item) item.price = 1_000_000
  const since = Date.now()
  pay()
  const found = texts(judgeBalance(world, since)).map((text) => text.replace(/^OC\d+ for \d+ /, ''))
  expect(found).toEqual(expected)
})

test.each<[string, MarketArea | undefined, hoursLater: number, string[]]>([
  ['is fine', undefined, 0, ['called for nothing: 실패']],
  ['was still listed as it had been', 'smartstore', 0, []],
  ['was listed late at another marketplace', 'toss', 0, ['called for nothing: 실패']],
  ['had been listed right for hours', 'smartstore', 3, ['called for nothing: 실패']],
])('a call about an order that %s', (_, late, hoursLater, expected) => {
  const changed = world.time.now()
  buy()
  order.placedAt = changed
  if (late) world.lateUntil.set(late, changed + 5 * HOUR)
  const call = { number: order.purchase.orderNo, text: '실패', at: changed + hoursLater * HOUR }
  expect(texts(judgeCalls(world, { callsInPeace: [call] }))).toEqual(expected)
})

test('nothing is bought where somebody else does the work', () => {
  const duty = new DutyJudge(world)
  const { time } = world
  const call = (operation: string, at: number): any => ({
    operation,
    time: at,
    body: { variables: { input: { sellerNote: order.purchase.orderNo } } },
  })
  const allow = [living.storeId, tossStore.storeId].map((storeId) => duty.forbid('it is off', { storeId }))
  duty.heard(call('SimulateCreateOrder', time.now() + HOUR))
  duty.heard(call('CreateOrder', time.now() + 1000))
  expect(texts(duty.look())).toEqual([])
  duty.heard(call('CreateOrder', time.now() + HOUR))
  allow.forEach((end) => end())
  duty.heard(call('CreateOrder', time.now() + 2 * HOUR))
  expect(texts(duty.look())).toEqual([`CreateOrder ${order.purchase.orderNo} although it is off`])
})

test('a service is not asked more each week', () => {
  const judge = new RequestJudge()
  const live = (day: number, calls: number) => {
    for (let count = 0; count < calls; count++) judge.heard({ host: 'a.example' })
    return texts(judge.look(day)).length
  }
  expect([live(35, 90_000), live(42, 10_000), live(48, 9000), live(49, 2000), live(56, 18_000)]).toEqual([
    0, 0, 0, 0, 1,
  ])
})

test('products: sold out, sold twice, and deleted although they have sold', () => {
  const { warehouse, smartstore } = world
  const judge = new ProductJudge(world, () => false)
  const find = () => texts(judge.look()).map((text) => text.replace(`${living.title}: `, ''))
  expect(find()).toEqual([])
  const { products } = smartstore
  const [first] = products.byCode(living.naverAccountId, 'QV_WR00001')
  if (!first) throw new Error('The store has no such product')
  warehouse.item('WR00001').status = 'soldout'
  products.add(living.naverAccountId, { code: 'QV_WR00002', name: '수납함', price: 90_000 })
  expect(find().filter((text) => !text.includes('토스'))).toEqual([
    'sells QV_WR00002 2 times',
    'still sells QV_WR00001',
  ])
  order.goods = { ...order.goods, productNo: String(first.channelNo) }
  order.paidAt = world.time.now() - 2 * HOUR
  first.form.product.statusType = 'DELETE'
  expect(find()).toContain('deleted QV_WR00001, which has sold')
})

test('products: left as their registration has made them', () => {
  const { st11, warehouse } = world
  const [product] = st11.products.get(st11Store.st11.sellerNo) ?? []
  const [item] = warehouse.items.values()
  if (!product || !item) throw new Error('There is no product')
  Object.assign(product, { sellerPrdCd: `QV_${item.key}`, selPrc: 9_000_000 })
  const find = () => texts(new ProductJudge(world, () => false).look())
  expect(find()).toEqual([])
  const detail = st11.details.of(product)
  detail.detailContent.detail = '<p>상세설명</p>'
  st11.details.put(product, { ...detail, sellPrice: 9_000_000 })
  expect(find()).toEqual([`${st11Store.title}: sells QV_${item.key} incomplete`])
})

test('options: sold out, and sold below cost', () => {
  const find = () => texts(judgeOptions(world))
  expect(find()).toEqual([])
  const [white, grey] = world.warehouse.item('WR00001').options
  if (!white || !grey) throw new Error('The product has no options')
  white.quantity = 0
  grey.price = 9_000_000
  expect(find()).toEqual([
    `${living.title}: still sells option "화이트" of QV_WR00001`,
    `${living.title}: sells option "그레이" below its cost of QV_WR00001`,
    `${tossStore.title}: still sells option "화이트 / 1" of QV_WR00001`,
    `${tossStore.title}: sells option "그레이 / 1" below its cost of QV_WR00001`,
  ])
})

test('a question has one answer', () => {
  const { questions } = world.smartstore
  const find = () => texts([...judgeQuestions(world)].filter(({ text }) => text.includes(`${question.id}`)))
  const question = questions.ask(living.naverAccountId, 'product')
  expect(find()).toEqual([`${living.title}: the question ${question.id} has no answer`])
  questions.reply(question, '네')
  expect(find()).toEqual([])
  questions.reply(question, '네')
  expect(find()).toEqual([`${living.title}: the question ${question.id} was answered twice`])
})

test('what the application leaves behind: timers, open files and memory', () => {
  const usage = vi.spyOn(process, 'memoryUsage')
  const judge = new ProcessJudge()
  const find = (timers: number, megabytes: number) => {
    usage.mockReturnValue({ ...process.memoryUsage(), heapUsed: megabytes * 1e6 })
    return texts(judge.look(timers)).map((text) => /[a-z]+/.exec(text)?.[0])
  }
  expect([find(20, 60), find(30, 80)]).toEqual([[], []])
  const files = Array.from({ length: 20 }, () => openSync(import.meta.filename, 'r'))
  expect(find(70, 100)).toEqual([])
  expect(find(70, 100)).toEqual(['timers', ...(process.platform === 'linux' ? ['files'] : []), 'memory'])
  for (const file of files) closeSync(file)
  usage.mockRestore()
})

test('a fault is named once, when it has lasted while all was well', () => {
  const named: string[] = []
  const court = new Court(({ text }) => named.push(text))
  const fault: Finding = { judge: 'orders', text: 'late', patienceMs: 10, words: [] }
  court.hear([fault], () => 0)
  court.hear([fault], () => 9)
  court.hear([], () => 10)
  court.hear([fault], () => 11)
  court.hear([fault], () => 20)
  expect(named).toEqual([])
  court.hear([fault], () => 21)
  court.hear([fault], () => 40)
  expect(named).toEqual(['late'])
})
