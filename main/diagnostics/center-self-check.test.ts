import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { TestPage } from '../../platform/chromium/test-browser'
import type { WebPage } from '../../platform/shell'
import { simulatedPages } from '../../tools/simulated/pages'
import { type FakeClock, fakeClock } from '../base/fake-clock'
import { CenterSelfCheck } from './center-self-check'
import { Diagnostics } from './logger'

const DAY = 24 * 60 * 60_000
const script = (src: string) => `<script src="${src}"></script>`
const home = (version: string) => ({ body: script(`/js/app.js?${version}`) })
const center: Record<string, TestPage> = {
  '/o/v3/n/sale/delivery': {
    body:
      script('/static/common.bundle.js?c1&x') + script('/static/nsale.bundle.js?n1') + script('/other.js?1'),
  },
  '/': home('0123456789abcdef'),
  '/js/app.js?0123456789abcdef': { body: 'get("/api/v3/contents/comments")' },
  '/js/app.js?fedcba9876543210': { body: 'get("/api/v3/contents/comments")' },
  '/static/common.bundle.js?c1&x': {
    body: '// V2ApiRoute dispatch2 dispatchForms[ /o/sale/delivery/ CANCEL_COMPLETE="refund"',
  },
  '/static/nsale.bundle.js?n1': {
    body:
      '// orderStatus_ForOrderStatus smartstoreFindDeliveriesByDetailConditions_ForSaleDelivery ' +
      'validatePlaceOrderSeller placeOrderSeller',
  },
  '/static/order.bundle.js?c1&x': { body: '// validatePlaceOrderSeller' },
  '/other.js?1': { body: '//' },
  '/u/customerInquiry': { body: 'customerInquiry/list commentAction' },
  '/login': { body: 'log in' },
}
const pages: Record<string, TestPage> = {}
const setup = simulatedPages(pages)
let page: WebPage
let directory: string
let clock: FakeClock
let diagnostics: Diagnostics
let selfCheck: CenterSelfCheck

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  Object.assign(pages, center)
  directory = mkdtempSync(join(tmpdir(), 'self-check-test-'))
  clock = fakeClock()
  diagnostics = new Diagnostics({ directory, version: '1.0.0', clock })
  selfCheck = new CenterSelfCheck({ diagnostics, governed: (_page, run) => run() })
  page = await setup.openPage()
  await page.load(`${setup.site}/o/v3/n/sale/delivery`)
  setup.requests.length = 0
})
afterEach(() => {
  page.destroy()
  vi.restoreAllMocks()
  rmSync(directory, { recursive: true })
})

const logged = (code: string) =>
  diagnostics
    .snapshot()
    .entries.filter((entry) => entry.code === code)
    .map(({ operation, message }) => `${operation}: ${message}`)

test('new versions of the center are noticed once a day, and then its code is checked at once', async () => {
  expect(await selfCheck.observeAssets(page)).toBe(false)
  expect(diagnostics.snapshot().centerAssets).toEqual({ common: 'c1', nsale: 'n1', app: '0123456789abcdef' })
  expect(await selfCheck.observeAssets(page)).toBe(false)
  expect(setup.requests).toEqual(['/'])

  await clock.advance(DAY)
  pages['/'] = home('short')
  expect(await selfCheck.observeAssets(page)).toBe(false)
  await clock.advance(DAY)
  pages['/'] = home('fedcba9876543210')
  expect(await selfCheck.observeAssets(page)).toBe(true)
  expect(diagnostics.snapshot().contractChecks).toHaveLength(12)
})

test('a text that is gone from the center pauses what relies on it, until it is back', async () => {
  await selfCheck.selfCheck(page)
  expect(diagnostics.snapshot().contractChecks).toHaveLength(12)
  expect(diagnostics.snapshot().contractChecks.filter(({ ok, status }) => !ok || status)).toEqual([])
  // This script is loaded by another page than the other bundles.
  expect(setup.requests).toContain('/static/order.bundle.js?c1&x')
  setup.requests.length = 0
  await selfCheck.selfCheck(page)
  expect(setup.requests).toEqual([])

  pages['/static/nsale.bundle.js?n1'] = { body: '// validatePlaceOrderSeller' }
  await selfCheck.selfCheck(page, { force: true })
  expect(logged('SELF_CHECK_FAILED')).toEqual([
    'orders: 센터 계약 표식 확인 실패: orderStatus_ForOrderStatus',
    'orders: 센터 계약 표식 확인 실패: smartstoreFindDeliveriesByDetailConditions_ForSaleDelivery',
    'confirm: 센터 계약 표식 확인 실패: 발주확인 실행',
  ])
  expect(diagnostics.blocked('smartstore', 'auto-order')).toBe(true)

  Object.assign(pages, center)
  await clock.advance(30 * 60_000)
  await selfCheck.selfCheck(page)
  expect(diagnostics.blocked('smartstore', 'auto-order')).toBe(false)
})

test('what cannot be read proves nothing', async () => {
  pages['/u/customerInquiry'] = { status: 302, headers: { location: '/login' } }
  pages['/static/order.bundle.js?c1&x'] = { status: 500 }
  // A script without any of the texts is another one, or a page in its place.
  pages['/static/nsale.bundle.js?n1'] = { body: '<html></html>' }
  await selfCheck.selfCheck(page)
  const undecided = diagnostics.snapshot().contractChecks.filter(({ status }) => status === 'unknown')
  expect(undecided.map(({ name }) => name)).toEqual([
    'orderStatus_ForOrderStatus',
    'smartstoreFindDeliveriesByDetailConditions_ForSaleDelivery',
    '발주확인 검증',
    '발주확인 실행',
    '고객문의 목록',
    '고객문의 답변',
  ])
  expect(diagnostics.snapshot().health.filter(({ paused }) => paused)).toEqual([])
})

test('a start page that never answers holds nothing up', async () => {
  delete pages['/']
  await page.run(
    'void (AbortSignal.timeout = ((timeout) => () => timeout(100))(AbortSignal.timeout.bind(AbortSignal)))',
  )
  expect(await selfCheck.observeAssets(page)).toBe(false)
  expect(diagnostics.snapshot().centerAssets).toEqual({ common: 'c1', nsale: 'n1' })
})

test('one check serves all who ask, and one that failed is still due', async () => {
  const gone = await setup.openPage()
  await gone.load(`${setup.site}/o/v3/n/sale/delivery`)
  gone.destroy()
  await expect(selfCheck.selfCheck(gone)).rejects.toThrow()
  setup.requests.length = 0
  await Promise.all([selfCheck.selfCheck(page), selfCheck.selfCheck(page, { force: true })])
  expect(setup.requests.filter((url) => url === '/u/customerInquiry')).toHaveLength(1)
})
