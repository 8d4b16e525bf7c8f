import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { hanaSt11 } from '../../../stand-ins/seed'
import { cookie, json, withCookies } from '../../../stand-ins/server'
import { inEucKr } from '../../../stand-ins/st11/euc-kr'
import { st11Setup } from '../../../tools/testing/st11-setup'
import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import { configureDiagnostics } from '../../diagnostics/diag'
import { recordedLog } from '../../diagnostics/recorded-log'
import { APIS, OFFICE, ST11_PARENT, WORK_PAGE } from '../hosts'
import { parseLegacyJson, productListUrl } from '../product-list-query'
import { ST11_TWO_FACTOR_MESSAGE } from '../session-response'
import type { St11Page } from './st11-page'

const SELLER = `${APIS}/product/bruce/selleroffice/v1/main/login-seller`
const LIST = 'GET /product/SellProductAjaxAction.tmall'
const AUTHORIZATION = 'GET /auth/webapi/seller/authorization'
const WORK = 'GET /html/main/adNewSellerPkgPrmtPopup.html'
const TEMPLATES = `${APIS}/product/bruce/selleroffice/v1/delivery/send-close`
let setup: Awaited<ReturnType<typeof st11Setup>>
let log: DiagLogInput[]

beforeAll(async () => {
  setup = await st11Setup()
})
afterAll(() => setup.close())
beforeEach(() => {
  log = recordedLog()
})
afterEach(async () => {
  for (const site of setup.sites) site.clearFailures()
  setup.loginWindow.open = false
  setup.governor.clearCooldown('st11', 'test')
  if (!setup.isLoggedIn()) await setup.logInAgain()
  for (const site of setup.sites) site.forgetCalls()
  configureDiagnostics()
})

const work = <Answer>(task: (page: St11Page) => Promise<Answer>) =>
  setup.center.products.work(setup.storeId, { label: '상품 목록 확인', priority: 'product' }, task)

test('reads the product list from inside the office, with its login', async () => {
  const list = await work(async (page) =>
    parseLegacyJson(await page.call(productListUrl({ limit: 2 }), { as: 'text' })),
  )
  expect(list).toMatchObject({ DATA_LIST: [{ selStatCd: '103' }, { selStatCd: '103' }], TOTAL_COUNT: 3 })
  expect(setup.office.calls(LIST)[0]?.headers.referer).toBe(WORK_PAGE)
  expect(setup.office.calls(LIST)[0]?.who).toEqual({ account: hanaSt11.loginId })
})

test('asks the host of the data too, and sends a change once when its answer is lost', async () => {
  const body = {
    prdInfoTmpltNm: '코벨라 기본 3일',
    representationCloseTimeYn: 'N',
    saturdaySendYn: 'N',
    sendCloseClfCd: '01',
    sendCompletionTerm: 3,
    weekDayPaymentCompletionHm: '',
    saturdayPaymentCompletionHm: '',
  }
  expect(await work((page) => page.call(TEMPLATES, { body }))).toEqual({ data: 7002 })
  expect(setup.sendCloseTemplates.at(-1)).toMatchObject(body)
  setup.apis.forgetCalls()
  setup.apis.fail('POST /product/bruce/selleroffice/v1/delivery/send-close', {
    carriedOut: true,
    ending: 'dropped',
  })
  const lost = work(async (page) => {
    await page.call(SELLER)
    return page.call(TEMPLATES, { body })
  })
  await expect(lost).rejects.toMatchObject({
    message: expect.stringMatching(/^11번가 연결 실패: /),
    cls: 'network',
  })
  expect(setup.apis.calls('POST /product/bruce/selleroffice/v1/delivery/send-close')).toHaveLength(1)
})

test.each([
  ['says so', 'text/html; charset=ks_c_5601-1987'],
  ['does not say so', 'text/html'],
])('reads a page in EUC-KR that %s', async (_, contentType) => {
  const { body } = inEucKr('<em>상품조회</em>')
  setup.office.on(`GET /korean/${encodeURIComponent(contentType)}`, () => ({
    status: 200,
    headers: { 'content-type': contentType },
    body,
  }))
  const page = `${OFFICE}/korean/${encodeURIComponent(contentType)}`
  expect(await work((center) => center.call(page, { as: 'text' }))).toBe('<em>상품조회</em>')
})

test('a login that the office renews during work is still there after a restart', async () => {
  setup.office.on('GET /renewed', ({ cookies }) =>
    withCookies(json({}), cookie('TMALL_AUTH', cookies.TMALL_AUTH ?? '', { domain: ST11_PARENT })),
  )
  await work((page) => page.call(`${OFFICE}/renewed`))
  const { cookies } = setup.shell.session(setup.slot.partition)
  expect(await cookies.list({ name: 'TMALL_AUTH' })).toEqual([
    expect.objectContaining({ expires: expect.any(Number) }),
  ])
})

test('a name that the office has cut in the middle of a syllable spoils no other', async () => {
  const body = '["가온특별시 나래구 다솜로 12", "보온 텀\uFFFD"]'
  setup.office.on('GET /cut', () => ({ status: 200, headers: { 'content-type': 'text/html' }, body }))
  expect(await work((center) => center.call(`${OFFICE}/cut`, { as: 'text' }))).toBe(body)
})

test.each([
  {
    when: 'refused with a reason',
    failure: { status: 400, body: { message: ' 상품이 없습니다. ', code: 'P01' } },
    error: { reason: '상품이 없습니다.', errorCode: 'P01', status: 400, cls: 'business' },
  },
  {
    when: 'answered with a page',
    failure: { body: '<html><b>점검 중</b></html>' },
    error: { status: 200, cls: 'drift', recordedDrift: true },
  },
  { when: 'sent to nowhere', failure: { status: 404 }, error: { reason: 'HTTP 404', cls: 'drift' } },
  { when: 'blocked', failure: { status: 429, body: {} }, error: { code: 'ST11_BLOCKED', cls: 'upstream' } },
])('a request that is $when fails with what the seller should know', async ({ failure, error }) => {
  const asked = work((page) => {
    setup.apis.fail('GET /product/bruce/selleroffice/v1/main/login-seller', failure)
    return page.call(SELLER)
  })
  await expect(asked).rejects.toMatchObject(error)
  expect(log.filter(({ code }) => code === 'CONTRACT_CHANGED')).toHaveLength(error.cls === 'drift' ? 1 : 0)
})

test('nothing is sent to other hosts', async () => {
  const elsewhere = [`http://${new URL(OFFICE).host}/`, 'https://soffice.11st.co.kr.example/']
  for (const url of elsewhere) {
    await expect(work((page) => page.call(url))).rejects.toThrow('허용되지 않은 11번가 API 호스트입니다: ')
  }
})

test('a second factor that the office asks for in between stops all work until it is done', async () => {
  const asked = work((page) => {
    setup.sessions.demandTwoFactor(setup.account(hanaSt11.loginId))
    return page.call(productListUrl())
  })
  await expect(asked).rejects.toMatchObject({ message: ST11_TWO_FACTOR_MESSAGE, cls: 'auth' })
  expect(setup.accounts.isTwoFactor(setup.slot.slotId)).toBe(true)
  expect(log.map(({ code }) => code)).not.toContain('CONTRACT_CHANGED')

  setup.office.forgetCalls()
  await expect(work(async () => 'ran')).rejects.toThrow(ST11_TWO_FACTOR_MESSAGE)
  await expect(work(async () => 'ran')).rejects.toThrow('11번가 로그인이 필요합니다.')
  expect(setup.office.calls()).toHaveLength(1)
})

test.each<{ when: string; arrange: () => unknown; error: object }>([
  {
    when: 'logged out',
    arrange: () => setup.sessions.logOut(setup.account(hanaSt11.loginId)),
    error: { message: '11번가 로그인이 필요합니다.', cls: 'auth' },
  },
  {
    when: 'not known to be logged in',
    arrange: () => setup.login.fail(AUTHORIZATION, { status: 500 }),
    error: { message: '11번가 로그인이 필요합니다.', cls: 'auth' },
  },
  {
    when: 'behind a blocked address',
    arrange: () =>
      setup.login.fail(AUTHORIZATION, {
        status: 403,
        body: 'cloudflare Error 1006 Ray ID: 8f2a banned your IP address (1.2.3.4)',
      }),
    error: { message: expect.stringContaining('(IP 1.2.3.4)'), cls: 'upstream' },
  },
  {
    when: 'being logged in',
    arrange: () => {
      setup.loginWindow.open = true
    },
    error: { message: '로그인 창이 열려 있습니다.' },
  },
])('a store that is $when opens no page', async ({ arrange, error }) => {
  arrange()
  await expect(work(async () => 'ran')).rejects.toMatchObject(error)
  expect(setup.office.calls(WORK)).toEqual([])
})

test('work on orders does not wait for work on products that lets others go first', async () => {
  const order: string[] = []
  const orders = () =>
    setup.center.orders.work(setup.storeId, { label: '주문 수집', priority: 'order' }, async () => {
      order.push('orders')
    })
  let waiting: Promise<void> | undefined
  await work(async () => {
    waiting = setup.governor.detached(orders)
    await setup.governor.yieldUnit()
    order.push('products')
  })
  await waiting
  expect(order).toEqual(['orders', 'products'])
})
