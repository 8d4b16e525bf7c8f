import { expect, test } from 'vitest'
import type { FailureClass } from '../../../shared/base/failure-class'
import { HOUR } from '../../../shared/base/time'
import { CodedError } from '../../base/errors'
import { CenterLockError } from '../../market/center/center-slot-lock'
import { LoginStatusError } from '../../market/center/center-work'
import { MarketCooldownError } from '../../market/traffic/market-cooldown'
import { LoggedOutError } from '../../market/traffic/market-governor'
import { TossRequestError } from '../toss-error'
import { TossOrders } from './toss-orders'

const store = { storeId: 's', title: '하나생활 토스점', marketplaceType: 'toss' } as const
const START = Date.parse('2026-03-15T12:00:00+09:00')

type Row = Record<string, unknown>
const row = (orderProductId: number, more: Row = {}): Row => ({
  orderId: 7,
  orderProductId,
  orderProductStatus: '결제완료',
  orderedAt: '2026-03-14T09:00:00',
  receiverName: '김다솜',
  receiverPhone: '010-0000-0001',
  zipCode: '99001',
  address: '가온특별시 나래구 다솜로 12',
  price: 1000,
  deliveryFee: 3000,
  deliveryFeeGroupId: 'g',
  ...more,
})
const claim = (
  id: number,
  status: string,
  requestedDt: string,
  order: Row = { id: 7, orderProductId: 1 },
) => ({
  id,
  status,
  requestedDt,
  order,
})

/** A store whose center lists these rows in their tabs, and these claims as returns. */
function shop(rows: Row[], claims: Row[] = []) {
  let now = START
  const orders = new TossOrders({ clock: { now: () => now } })
  const asked: string[] = []
  const center = {
    rows,
    claims,
    /** Runs before the answer to each request. */
    meanwhile(_path: string) {},
    change: (answer: Row): unknown => answer,
    detail: async (): Promise<unknown> => ({}),
  }
  const page: any = {
    merchantId: 410027,
    async call(path: string, { body = {} }: { body?: Row } = {}) {
      center.meanwhile(path)
      if (path.includes('/merchants/')) return center.detail()
      if (path.endsWith('/claims')) {
        return center.change({
          claims: body.type === 'RETURN' ? center.claims : [],
          paging: { hasNext: false },
        })
      }
      asked.push(String(body.orderSearchStatus))
      const results = center.rows.filter(
        ({ orderProductStatus, orderedAt }) =>
          orderProductStatus === body.orderSearchStatus &&
          String(orderedAt) >= String(body.startDate) &&
          String(orderedAt).slice(0, 10) <= String(body.endDate),
      )
      return center.change({ results, paging: { nextCursor: null } })
    },
  }
  /** Returns the lines, and how many order lists were asked for. */
  const read = async (later = 0) => {
    now += later
    asked.length = 0
    const sold: any = { add() {}, fillGap: async () => {} }
    const reading = await orders.read(page, store, { signal: new AbortController().signal, sold })
    return { ...reading, lists: asked.length }
  }
  return { orders, center, read, page }
}

const FULL = 16
const URGENT = 6

test('the fee of a parcel stands on one line, and a cancelled one does not take it away', async () => {
  const { read } = shop([
    row(1, { orderProductStatus: '배송중' }),
    row(2),
    row(3, { deliveryFeeGroupId: 'h' }),
  ])
  expect(
    (await read()).orders.map(({ productOrderNo, deliveryFee }) => [productOrderNo, deliveryFee]),
  ).toEqual([
    ['2', 3000],
    ['3', 3000],
    ['1', undefined],
  ])
})

test('the latest claim on a line decides, and one without a line makes its own', async () => {
  const other = { id: 8, orderProductId: 9, receiverName: '이한울', receiverPhoneNumber: '010-0000-0002' }
  const { read, orders } = shop(
    [row(1)],
    [
      claim(3, 'REQUESTED', '2026-03-14T12:00:00'),
      claim(2, 'REJECTED', '2026-03-14T11:00:00'),
      claim(4, 'REQUESTED', '2026-03-14T13:00:00', other),
    ],
  )
  const { orders: lines, sheets, counts } = await read()
  expect(lines.map((line) => `${line.productOrderNo} ${line.claimStatus}`)).toEqual([
    '1 RETURN_REQUEST',
    '9 RETURN_REQUEST',
  ])
  expect(sheets.map(({ orderNo, receiverName }) => `${orderNo} ${receiverName}`)).toEqual([
    '7 김다솜',
    '8 이한울',
  ])
  expect(counts.returnClaimCases).toBe(2)
  expect(orders.claimsOf('s').map(({ id, status }) => `${id} ${status}`)).toEqual([
    '2 REJECTED',
    '3 REQUESTED',
    '4 REQUESTED',
  ])
})

test('a hidden receiver is asked for; without an answer nobody says that Toss hides it', async () => {
  const { read, center } = shop([row(1, { receiverName: '김**', detailAddress: '101호' })])
  center.detail = () => Promise.reject(new Error('no'))
  expect(await read()).toMatchObject({ orders: [{ productOrderNo: '1' }], sheets: [] })
  center.detail = async () => ({})
  expect((await read()).sheets[0]?.receiverName).toBe('김**')
  center.detail = async () => ({ deliveryInfo: { receiverName: '김다솜', detailAddress: '', price: 5 } })
  const { orders, sheets } = await read()
  expect(orders[0]).toMatchObject({ receiverName: '김다솜', amount: 1000 })
  expect(sheets[0]).toMatchObject({ receiverName: '김다솜', receiverDisplayDetailAddress: '101호' })
})

test('a hidden receiver is asked for once, and again before something is sent there', async () => {
  const { read, orders, center, page } = shop([row(1, { receiverName: '김**', shippingNote: '문 앞' })])
  center.detail = async () => ({ deliveryInfo: { receiverName: '김다솜' } })
  await read()
  center.detail = async () => ({ deliveryInfo: { receiverName: '김다솜', address: '가온특별시 새 주소 3' } })
  const [sheet] = (await read()).sheets
  if (sheet === undefined) throw new Error('There is no receiver')
  expect([orders.isOldSheet(sheet), sheet.receiverDisplayBaseAddress]).toEqual([false, row(1).address])
  await read(HOUR)
  expect(orders.isOldSheet(sheet)).toBe(true)
  expect(await orders.renewSheet(page, sheet)).toEqual({
    ...sheet,
    receiverDisplayBaseAddress: '가온특별시 새 주소 3',
    receiverIntegratedAddress: '가온특별시 새 주소 3',
  })
  expect(orders.isOldSheet(sheet)).toBe(false)
  center.detail = () => Promise.reject(new Error('503'))
  await expect(orders.renewSheet(page, sheet)).rejects.toThrow('배송지를 다시 확인하지 못했습니다')
})

test('after an action that Toss has shown whole, the next reading need not read everything', async () => {
  const old = row(1, { orderedAt: '2026-03-01T09:00:00', orderProductStatus: '상품준비중' })
  const { read, orders, center } = shop([old])
  await read()
  const shipped = { ...old, orderProductStatus: '배송중' }
  const shown = orders.outdate('s')
  shown({ rows: [shipped], claims: [] })
  center.rows = []
  const { orders: lines, lists } = await read()
  expect([lists, lines[0]?.productOrderStatus]).toEqual([URGENT, 'DELIVERING'])

  // Something else has changed meanwhile.
  const late = orders.outdate('s')
  orders.outdate('s')
  late({ rows: [], claims: [] })
  expect((await read()).lists).toBe(FULL)
})

test('everything is read first and every six hours, and after a change that only that shows', async () => {
  const { read, orders } = shop([row(1)])
  expect((await read()).lists).toBe(FULL)
  expect((await read(HOUR)).lists).toBe(URGENT)
  expect((await read(5 * HOUR)).lists).toBe(FULL)
  orders.outdate('s')
  expect((await read()).lists).toBe(FULL)
  orders.forget('s')
  expect(orders.claimsOf('s')).toEqual([])
  expect((await read()).lists).toBe(FULL)
})

test('half a list is asked for again', async () => {
  const { read, center } = shop([row(1), row(2)])
  let isShort = true
  center.change = (answer) => {
    const { results } = answer
    if (!Array.isArray(results) || results.length === 0) return answer
    const shown = isShort ? results.slice(1) : results
    isShort = false
    return { results: shown, paging: { totalCount: results.length } }
  }
  const { orders, lists } = await read()
  expect([orders.length, lists]).toEqual([2, FULL + 1])
})

test('an old order is read again as long as it has to be sent, since somebody may do that elsewhere', async () => {
  const old = (id: number, more: Row) => row(id, { orderId: id, orderedAt: '2026-03-10T09:00:00', ...more })
  const { read, center } = shop([old(1, {}), old(2, {}), old(3, { orderProductStatus: '배송중' })])
  await read()
  center.rows = [
    old(1, { orderProductStatus: '배송중' }),
    old(2, { address: '가온특별시 새 주소 3' }),
    old(3, { orderProductStatus: '배송완료' }),
  ]
  const { orders, sheets, lists } = await read(HOUR)
  expect(orders.map((line) => `${line.productOrderNo} ${line.productOrderStatus}`)).toEqual([
    '1 DELIVERING',
    '2 PAYED',
    '3 DELIVERING',
  ])
  expect(sheets.map((sheet) => sheet.receiverDisplayBaseAddress)).toEqual(['가온특별시 새 주소 3'])
  expect(lists).toBe(URGENT)
})

test('a reading during which something was confirmed is not the base of others', async () => {
  const { read, orders, center } = shop([row(1)])
  center.meanwhile = () => orders.confirmed('s', ['1'])
  await read()
  center.meanwhile = () => {}
  expect((await read()).lists).toBe(FULL)
})

test('a store that is deleted while it is read leaves nothing behind', async () => {
  const { read, orders, center } = shop([row(1)], [claim(1, 'REQUESTED', '2026-03-14T12:00:00')])
  center.meanwhile = () => orders.forget('s')
  await read()
  expect(orders.claimsOf('s')).toEqual([])
})

test.each<[string, (answer: Row) => unknown, string]>([
  [
    'a cursor comes twice',
    (answer) => ({ ...answer, paging: { nextCursor: 'a' } }),
    '주문 다음 페이지가 반복',
  ],
  [
    'orders come empty',
    (answer) => ({ ...answer, results: [], paging: { totalCount: 3 } }),
    '비워 보냈습니다',
  ],
  ['orders have no list', () => ({ paging: {} }), '주문 응답 형식'],
  [
    'claims name no page',
    (answer) => (answer.claims ? { claims: [], paging: { hasNext: true } } : answer),
    '클레임 다음 페이지가 반복',
  ],
])('a reading fails when %s', async (_, change, message) => {
  const { read, center } = shop([row(1)])
  center.change = change
  await expect(read()).rejects.toThrow(message)
})

const refused = (status: number, errorCode?: string, cls: FailureClass = 'business') =>
  new TossRequestError('김다솜 님의 주문', { status, errorCode, cls })
test.each([
  [refused(401, undefined, 'auth'), { state: 'logged-out', code: 'LOGGED_OUT' }],
  [refused(200, '401', 'auth'), { state: 'logged-out', code: 'LOGGED_OUT' }],
  [refused(400, 'E7'), { state: 'error', code: 'TOSS_400_E7', cls: 'business' }],
  [refused(500), { code: 'TOSS_500' }],
  [new CenterLockError(), { state: 'skipped', code: 'LOCK_TIMEOUT' }],
  [
    new CodedError('TIMEOUT', '토스쇼핑 주문 수집 응답 시간 초과 — 토스 서버가 응답하지 않음'),
    { code: 'TIMEOUT', logged: expect.stringContaining('서버가 응답하지 않음]') },
  ],
  [new Error('김다솜'), { code: 'FAILED' }],
  [new LoggedOutError('toss'), undefined],
  [
    new MarketCooldownError('toss', { code: '429', startedAt: START, until: START + HOUR, level: 0 }),
    undefined,
  ],
  [new LoginStatusError('toss', 'wrong-account', '다른 계정'), undefined],
])('%s is told without what Toss says', (error, expected) => {
  const failure = new TossOrders({ clock: { now: () => START } }).failure(error)
  if (expected === undefined) expect(failure).toBeUndefined()
  else expect(failure).toMatchObject(expected)
  expect(JSON.stringify(failure) ?? '').not.toContain('김다솜')
})
