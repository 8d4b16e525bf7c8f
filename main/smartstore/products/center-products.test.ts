import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { DAY, HOUR, MINUTE } from '../../../shared/base/time'
import { stores } from '../../../stand-ins/seed'
import type { CenterProduct } from '../../../stand-ins/smartstore/products/product'
import { centerSetup, collectorStore } from '../../../tools/testing/center-setup'
import { fakeClock } from '../../base/fake-clock'
import { systemClock } from '../../base/clock'
import { configureDiagnostics } from '../../diagnostics/diag'
import { recordedLog } from '../../diagnostics/recorded-log'
import type { DeletePort } from '../../market/products/deletion'
import { switchChannel } from '../center/center-channel'
import { CenterPage } from '../center/center-page'
import { smartstoreScan } from './catalog-scan'
import { deletePort, smartstoreDeletion } from './deletion'
import { deleteNewlyRegisteredProducts } from './new-products'
import { exportedProducts } from './product-export'
import { registerCenters } from './register-center'

const [living, camping] = stores
const { storeId, naverAccountId: accountId } = living
const EXPORT = 'POST /api/products-for-excel/list/download-excel-async'
const LIST = 'POST /api/products/list/search'
let setup: Awaited<ReturnType<typeof centerSetup>>

beforeAll(async () => {
  setup = await centerSetup()
})
afterAll(() => setup.close())
afterEach(() => {
  setup.center.clearFailures()
  setup.center.forgetCalls()
  setup.bulkChanges.jobMs = 30
  setup.login.center = false
  configureDiagnostics()
})

const inCenter = <Result>(task: (port: DeletePort) => Promise<Result>) =>
  smartstoreDeletion(setup.withCenterSession, systemClock).withCenter(storeId, (center) => center.run(task))

const added = (code: string, more?: Partial<CenterProduct>) =>
  setup.products.add(accountId, { code, name: '컵, "큰"\n것', price: 9000 }, more)

test('the center tells what sold, what people look at and what it lists', async () => {
  const now = Date.now()
  const product = added('QV_WPORT01', { registeredAt: now - 900 * DAY, visits: 1_000_000 })
  const channelNo = String(product.channelNo)
  const found = await inCenter(async (port) => ({
    orders: await port.orders?.({ from: now - 180 * DAY, to: now }),
    visits: await port.visits?.({ startDate: '2025-01-01', endDate: '2025-03-01' }),
    page: await port.products(['SALE'], 0, 2),
    again: await port.findByChannelNos([channelNo]),
    progress: await port.progress(),
  }))
  expect(found.orders?.length).toBeGreaterThan(200)
  expect(found.orders).toContainEqual({
    productNo: setup.orders.of(accountId)[5]?.goods.productNo,
    orderedAt: expect.any(Number),
  })
  expect(found.visits?.[0]).toEqual({ channelProductNo: channelNo, visits: 1_000_000 })
  expect(found.page).toMatchObject({ total: setup.products.counts(accountId).SALE, rows: [{}, {}] })
  expect(found.again).toEqual([
    {
      id: String(product.id),
      channelNos: [channelNo],
      name: '컵, "큰"\n것',
      status: 'SALE',
      stockQuantity: 9999,
      accountId,
      registeredAt: product.registeredAt,
      saleCount: 0,
      subscription: false,
      sellerManagementCode: 'QV_WPORT01',
      price: 9000,
      category: product.category,
    },
  ])
  expect(found.progress).toBeUndefined()
})

test('a list of orders that lacks some, or a product, stops the reading, as does a time that the center refuses', async () => {
  const now = Date.now()
  const read = (days: number) => inCenter(async (port) => port.orders?.({ from: now - days * DAY, to: now }))
  await expect(read(213)).rejects.toThrow('주문 이력 조회 오류: 조회 기간')
  setup.center.fail('POST /o/v3/graphql orderStatus_ForOrderStatus', {
    change: (answer) => {
      answer.data.orderStatusList.elements[1].productNo = null
      return answer
    },
  })
  await expect(read(30)).rejects.toThrow('상품번호 없는 주문이 있어')
  setup.center.clearFailures()
  setup.center.fail('POST /o/v3/graphql orderStatus_ForOrderStatus', {
    change: (answer) => {
      answer.data.orderStatusList.elements = []
      return answer
    },
  })
  await expect(read(30)).rejects.toThrow(/주문 이력 [1-9]\d*건을 받지 못했습니다/)
})

test('sales are read from this store only, whichever one the seller chooses in the center meanwhile', async () => {
  const { governor, withCenterSession } = setup
  const time = { from: Date.now() - 30 * DAY, to: Date.now() }
  await withCenterSession(storeId, ({ run }) =>
    run(async (page) => {
      const port = deletePort(page)
      await port.orders(time)
      await switchChannel(
        new CenterPage({
          governor,
          page: page.page,
          store: collectorStore(camping),
          isSameSession: () => true,
          merchantNos: new Map(),
          choice: { isSeen: true },
          worksFor: async () => undefined,
        }),
      )
      await expect(port.orders(time)).rejects.toThrow('주문 이력 조회 오류: 판매자 권한이 없습니다.')
    }),
  )
})

test('neither sales nor products are read from a store that the seller has just chosen in the open center', async () => {
  const { center, login, withCenterSession } = setup
  await withCenterSession(camping.storeId, ({ run }) => run(async () => {}))
  login.center = true
  // The session is back with the other store at once.
  center.fail('POST /api/login/change-channel', { body: {}, times: 1 })
  const time = { from: Date.now() - 30 * DAY, to: Date.now() }
  const days = { startDate: '2026-11-01', endDate: '2026-11-30' }
  await withCenterSession(storeId, ({ run }) =>
    run(async (page) => {
      await expect(deletePort(page).orders(time)).rejects.toThrow('다른 스토어를 선택해')
      await expect(exportedProducts(page, 20)).rejects.toThrow('다른 스토어를 선택해')
      // What is missing there may still be here.
      await expect(deletePort(page).findByChannelNos(['1'])).rejects.toThrow('다른 스토어를 선택해')
      await expect(deletePort(page).visits(days)).rejects.toThrow('다른 스토어를 선택해')
    }),
  )
  center.fail('POST /api/login/change-channel', { body: {}, times: 1 })
  const capacity = registerCenters(withCenterSession, systemClock)(storeId, ({ run }) =>
    run((port) => port.capacity()),
  )
  await expect(capacity).rejects.toThrow('다른 스토어를 선택해')
  center.fail('POST /api/login/change-channel', { body: {} })
  await expect(scanWith()()).rejects.toThrow('다른 스토어를 선택해')
})

test('products are deleted in one request, also when the connection breaks', async () => {
  const [one, two] = [added('QV_WPORT02'), added('QV_WPORT03', { trouble: 'refused' })]
  const ids = [one, two].map(({ id }) => String(id))
  const job = await inCenter(async (port) => {
    expect(await port.startDelete(ids)).toEqual({ status: 'STARTED' })
    await systemClock.sleep(100)
    return port.progress()
  })
  expect(job).toEqual({
    completed: true,
    successIds: [String(one.id)],
    messages: new Map([[String(two.id), '변경이 제한된 상품입니다.']]),
  })
  const route = 'PATCH /api/products/bulk-update?_action=updateProductStatusType'
  setup.center.forgetCalls()
  setup.center.fail(route, { ending: 'dropped' })
  await expect(inCenter((port) => port.startDelete(ids))).rejects.toThrow()
  expect(setup.center.calls(route)).toHaveLength(1)
})

test('an answer to a deletion that says nothing is logged as a change of the center', async () => {
  const log = recordedLog()
  setup.center.fail('PATCH /api/products/bulk-update?_action=updateProductStatusType', {
    body: { done: 1 },
  })
  const { id } = added('QV_WPORT04')
  expect(await inCenter((port) => port.startDelete([String(id)]))).toEqual({})
  expect(log).toContainEqual(expect.objectContaining({ code: 'CONTRACT_CHANGED', shape: '{done:number}' }))
})

test('only products that the center stopped at once make room for others', async () => {
  const stopped = (code: string) =>
    setup.products.add(accountId, { code, name: '접시', price: 9000, status: 'SUSPENSION' })
  const [product, other] = [stopped('QV_WPORT05'), stopped('QV_WPORT15')]
  const run = (status: string, registeredAt = Date.now()) =>
    setup.withCenterSession(storeId, async (center) => {
      const row = {
        id: String(product.id),
        channelNos: [String(product.channelNo)],
        name: '접시',
        status,
        accountId,
        registeredAt,
        saleCount: 0,
        subscription: false,
      }
      const unfindable = { ...row, id: String(other.id), channelNos: [] }
      return deleteNewlyRegisteredProducts({ clock: systemClock, center, rows: [row, unfindable] })
    })
  const refused = '판매중지 교체 대상이 올바르지 않습니다.'
  await expect(run('SALE')).rejects.toThrow(refused)
  await expect(run('SUSPENSION', Date.now() - DAY)).rejects.toThrow(refused)
  const listed = {
    id: product.id,
    accountId,
    storefarmChannelProductNo: product.channelNo,
    productName: '접시',
    productStatusType: 'SUSPENSION',
    regDate: '2027-01-01',
  }
  // The list is a moment late.
  setup.center.fail(LIST, { times: 1, body: { content: [listed], total: 1 } })
  expect(await run('SUSPENSION')).toEqual([String(product.id)])
  expect(setup.products.find(accountId, product.id)).toBeUndefined()
})

const scanWith = (clock = fakeClock(), listFallback = true) => {
  const scan = smartstoreScan({ clock, withCenterSession: setup.withCenterSession, pollMs: 20 })
  return (id: string = storeId) => scan(id, { known: new Map(), checkpoint() {}, listFallback })
}

test('the export holds every product, and the list the same ones', async () => {
  const product = added('QV_WPORT06')
  const channelNo = String(product.channelNo)
  const clock = fakeClock()
  const scan = scanWith(clock)
  const exported = await scan()
  expect(exported).toContainEqual({
    id: channelNo,
    channelNos: [channelNo],
    name: '컵, "큰"\n것',
    code: 'QV_WPORT06',
  })
  expect(setup.center.calls(LIST)).toEqual([])

  const log = recordedLog()
  setup.center.fail('POST /api/v2/products/async-download/download', { body: 'a,b\r\n1,2' })
  const listed = await scan()
  const sorted = (rows: unknown) => (Array.isArray(rows) ? rows.map(({ id }) => String(id)).toSorted() : rows)
  expect(sorted(listed)).toEqual(sorted(exported))
  expect(log).toContainEqual(
    expect.objectContaining({ code: 'SMARTSTORE_EXCEL_FORMAT', shape: 'a | b', storeId }),
  )

  setup.center.clearFailures()
  setup.center.forgetCalls()
  await clock.advance(6 * HOUR - MINUTE)
  await scan()
  expect(setup.center.calls(EXPORT)).toEqual([])
})

test.each<{ name: string; arrange: () => unknown; message: string }>([
  {
    name: 'cut off',
    arrange: () =>
      setup.center.fail('POST /api/v2/products/async-download/download', {
        change: (file) =>
          String(file)
            .slice(0, String(file).length * 0.9)
            .replace(/[^\n]*$/, ''),
      }),
    message: '잘린 파일일 수 있습니다',
  },
  {
    name: 'never written',
    arrange: () =>
      setup.center.fail('PATCH /api/v2/products/async-download/health', { body: { type: 'FAIL' } }),
    message: '만들지 못했습니다(FAIL) — 마지막 상태 응답 {"type":"FAIL"} · 상태 조회 1회',
  },
  {
    name: 'promised without a token',
    arrange: () => setup.center.fail(EXPORT, { body: { id: 7 } }),
    message: '응답 항목: id',
  },
])('an export that is $name leaves the catalog as it was', async ({ arrange, message }) => {
  const log = recordedLog()
  arrange()
  await expect(scanWith(fakeClock(), false)()).rejects.toThrow('상품 엑셀을 받지 못해 이번 점검은 건너뜁니다')
  expect(log).toContainEqual(expect.objectContaining({ message: expect.stringContaining(message) }))
})

test('a list that loses a product between two pages is read again', async () => {
  setup.center.fail(EXPORT, { status: 500 })
  const victim = setup.products.of(accountId).find(({ form }) => form.product.statusType === 'SALE')
  setup.center.fail(LIST, {
    times: 1,
    skip: 2,
    before: () => {
      if (victim) victim.form.product.statusType = 'DELETE'
    },
  })
  const listed = await scanWith()()
  const kept = setup.products.of(accountId).filter(({ form }) => form.product.statusType !== 'DELETE')
  expect(listed).toHaveLength(kept.length)
  const pages = setup.center.calls(LIST).filter(({ body }) => JSON.stringify(body).includes('["SALE"]'))
  expect(pages).toHaveLength(2 + 3)
})

test('a store with more products than the center lists is not read from the list', async () => {
  setup.center.fail(EXPORT, { status: 500 })
  setup.center.fail(LIST, { change: (answer) => ({ ...answer, total: 10_001 }) })
  await expect(scanWith()(camping.storeId)).rejects.toThrow('판매대기 상품이 10001개로')
  // The first call only finds out whose products are listed.
  expect(setup.center.calls(LIST)).toHaveLength(2)
})
