import { afterAll, beforeEach, expect, test } from 'vitest'
import type { Product } from '../../../stand-ins/toss/products/product'
import { tossSetup, tossStores } from '../../../tools/testing/toss-setup'
import { recordedLog } from '../../diagnostics/recorded-log'
import type { CatalogProgress, CatalogScanContext, ScannedProduct } from '../../market/products/catalog'
import type { TossInspectionItem } from '../registration/tracked-products'
import { tossScan } from './catalog-scan'
import { productsIn } from './catalog-workbook'

const [{ storeId, toss }] = tossStores
const { merchantId } = toss
const API = '/api-public/v2/shopping-internal'
const LIST = `GET ${API}/product-items/grouped-by-products`
const DETAIL = `GET ${API}/products/:id`
const EXPORT = 'POST /api-public/v1/shopping-internal/excel-list-downloads/:type/executions'
const NOT_DUE = '상품 엑셀을 받지 못해 이번 점검은 건너뜁니다'

let setup: Awaited<ReturnType<typeof tossSetup>>
let tracked: TossInspectionItem[]
let checkpoints: CatalogProgress[]
/**
 * The milliseconds the scan has asked to sleep, added up.
 */
let waited: number
let scan: (context?: Partial<CatalogScanContext>) => Promise<CatalogProgress>

beforeEach(async () => {
  await setup?.close()
  setup = await tossSetup()
  ;[tracked, checkpoints, waited] = [[], [], 0]
  // Returns at once, so a test of a ten-minute timeout does not take ten minutes.
  const sleep = async (ms: number) => void (waited += ms)
  const read = tossScan({
    clock: { now: Date.now, sleep },
    http: setup.http,
    center: setup.access,
    governor: setup.governor,
    tracked: { inspected: () => tracked },
  })
  // By default nothing is known and no list is due, so a failed export ends in `NOT_DUE`. The
  // context is spread last, so a test can replace any of these.
  scan = async (context) => {
    // The scan goes on shifting ids from the same `unresolved` array and changing the same rows.
    // Without a copy, earlier checkpoints would show the later state.
    const checkpoint = (progress: CatalogProgress) => void checkpoints.push(structuredClone(progress))
    const found = await read(storeId, { known: new Map(), checkpoint, listFallback: false, ...context })
    // A scan may answer with bare rows or with progress. Both become progress here, so tests read
    // them alike.
    return Array.isArray(found) ? { rows: found, unresolved: [] } : found
  }
})
afterAll(() => setup.close())

const shop = () => setup.products.of(merchantId)
const codes = (products: readonly Product[]) =>
  new Map(products.map(({ id, form }) => [String(id), form.productManagementCode]))
const codesOf = (rows: readonly ScannedProduct[]) => new Map(rows.map(({ id, code }) => [id, code ?? '']))
/**
 * Rows with a foreign code are dropped when the list is read, so both sides are cut to our codes
 * before they are compared.
 */
const ours = (all: ReadonlyMap<string, string>) =>
  new Map([...all].filter(([, code]) => /^QV_W[0-9A-Z]{6}$/.test(code)))
const noExport = () => setup.api.fail(EXPORT, { status: 500 })

test('the export names all products in a few requests', async () => {
  setup.exports.jobMs = 10
  // Product 9 is not in the shop's export but is still followed, so it must be added with a code
  // made from its id. Product 8 is marked deleted and must stay out.
  tracked = [
    { productId: 'W000009', tossProductId: '9', categoryId: 1, registeredAt: 1, corrections: 0 },
    {
      productId: 'W000008',
      tossProductId: '8',
      categoryId: 1,
      registeredAt: 1,
      corrections: 0,
      deleted: true,
    },
  ]
  const { rows, ...rest } = await scan()
  expect(rest).toEqual({ unresolved: [], additive: true })
  expect(codesOf(rows)).toEqual(codes(shop()).set('9', 'QV_W000009'))
  // No product is read singly, since the export and the tracked products give the codes.
  expect([waited > 0, setup.api.calls(LIST).length, setup.api.calls(DETAIL).length]).toEqual([true, 2, 0])
})

test.each<[string, () => unknown, string]>([
  ['is cut short', () => (setup.exports.cutOff = 50), '행 수 상한으로 잘린 파일일 수 있습니다.'],
  ['is never finished', () => (setup.exports.jobMs = 1e9), '토스 상품 엑셀 만들기 시간 초과 (10분)'],
  [
    'fails',
    () => setup.api.fail(EXPORT, { change: ({ success }) => void (success.status = 'FAILED') }),
    '토스가 상품 엑셀 파일을 만들지 못했습니다.',
  ],
  [
    'has an unknown state',
    () => setup.api.fail(EXPORT, { change: ({ success }) => void (success.status = 5) }),
    '응답 형식이 바뀌었습니다(status number)',
  ],
  [
    'has no number',
    () => setup.api.fail(EXPORT, { body: { resultType: 'SUCCESS', success: { status: 'REQUESTED' } } }),
    'executionId가 없습니다.',
  ],
  ['is no file', () => setup.files.fail('GET /exports/:name', { body: 'x' }), '파일을 읽지 못했습니다'],
])('an export that %s leaves the catalog as it was', async (_, arrange, message) => {
  // The first scan tries the export and logs why it failed. The second, with the same reader, must
  // end the same way without a single request, so a failed export is not asked for again at once.
  const log = recordedLog()
  arrange()
  await expect(scan()).rejects.toThrow(NOT_DUE)
  expect(log.at(-1)).toMatchObject({ level: 'warn', message: expect.stringContaining(message) })
  setup.api.forgetCalls()
  await expect(scan()).rejects.toThrow(NOT_DUE)
  expect(setup.api.calls()).toEqual([])
})

test('the columns are found below a title, and no other column is taken for them', async () => {
  setup.exports.hasTitle = true
  expect(codesOf((await scan()).rows)).toEqual(codes(shop()))
  const rows = (...cells: (string | number)[][]) => [{ name: '', rows: cells }]
  // The marks, spaces and brackets are stripped before matching, so '상품 ID *' is read as '상품id'.
  // The last heading also contains '관리코드' but belongs to a delivery template, and its 'x' must not
  // turn up as a code.
  const head = ['상품 ID *', '상품관리코드(필수)', '옵션 관리 코드', '상품명', '배송템플릿관리코드']
  const found = productsIn(
    rows(
      head,
      [1, '', 'QV_1', '컵', 'x'],
      [1, 'A', 'QV_2', '', 'x'],
      ['합계'],
      [2, '', 'QV_W000001_1', '', 'x'],
    ),
  )
  // Product 1 takes its code from its second row and its name from its first. Product 2 has no
  // code of its own, so 'QV_W000001_1' of its item gives 'QV_W000001'. The total row has no
  // numeric id and is passed over.
  expect(found).toEqual([
    { id: '1', channelNos: ['1'], code: 'A', name: '컵' },
    { id: '2', channelNos: ['2'], code: 'QV_W000001' },
  ])
  // These are 29 rows, so the headings stand in the 30th, the last one searched. With one more row
  // before them they are out of reach.
  const notes = [
    ['안내'],
    ['QV_1', 5, '아주 길고 긴 상품의 이름이 여기 있습니다'],
    ...Array.from({ length: 27 }, () => ['-']),
  ]
  expect(productsIn(rows(...notes, head))).toEqual([])
  // Labels come from the first five rows. 'QV_1', the number and the text of more than 20
  // characters are left out of the message, which leaves '안내' and three dashes.
  expect(() => productsIn(rows(...notes, ['-'], head))).toThrow(/찾은 머리글: 안내 \| - \| - \| -$/)
})

test('the list is read where it is due, and what it does not tell a few at a time', async () => {
  noExport()
  const product = { name: '컵', price: 9900, colours: ['빨강', '파랑'] }
  for (let index = 0; index < 200; index++) {
    // Odd ones get a code that is not ours, so their rows go once the code is read.
    const code = index % 2 ? 'DM-1' : `QV_W${String(index).padStart(6, '0')}`
    setup.products.add(merchantId, { ...product, code })
  }
  const all = codes(shop())
  // For these ids the list gives no code. All but the last 135 are passed as known, so 135 remain
  // to be read one by one.
  const silent = [...all].filter(([id]) => Number(id) % 5 > 0)
  const known = new Map(silent.slice(0, -135))
  const first = await scan({ known, listFallback: true })
  expect(first.unresolved).toHaveLength(15)
  // One scan reads 120 details in four sessions of 30. There is a checkpoint after the list and
  // one after each session, which makes five, and 135 - 120 leaves 15.
  expect([setup.api.calls(DETAIL).length, checkpoints.length]).toEqual([120, 5])
  setup.api.forgetCalls()
  // Goes on even when no list is due.
  const { rows, unresolved } = await scan({ known, resume: first })
  expect([unresolved, setup.api.calls(DETAIL).length, setup.api.calls(LIST).length]).toEqual([[], 15, 0])
  expect(ours(codesOf(rows))).toEqual(ours(all))
})

test('what cannot be read ends the scan, and the next one begins with it', async () => {
  noExport()
  const known = codes(shop())
  const [gone, broken] = [...known.keys()].slice(3)
  // The rows carry no codes and `known` is not passed on, so both ids must be asked for.
  const resume = { rows: [...known].map(([id]) => ({ id, channelNos: [id] })), unresolved: [gone!, broken!] }
  setup.products.find(merchantId, gone, Date.now())!.deletedAt = 1
  // The first detail request, for `gone`, goes through and the second, for `broken`, fails.
  setup.api.fail(DETAIL, { skip: 1, times: 1, status: 500 })
  await expect(scan({ resume })).rejects.toMatchObject({ status: 500 })
  // An id leaves the queue only after its answer, and the checkpoint is written even when the
  // session throws. So `broken` is still first in line, while the deleted product has lost its
  // row.
  expect(checkpoints.at(-1)).toMatchObject({ unresolved: [broken] })
  expect(checkpoints.at(-1)?.rows.some(({ id }) => id === gone)).toBe(false)
})

// No products are seen in any case. 0 of 5 is too few, and a missing total becomes NaN, which no
// count reaches. A total of 0 agrees with the list, so there a known product is looked up, and
// finding it refutes the list.
test.each([
  ['ends too early', { items: [], paging: { totalCount: 5 } }],
  ['is empty although we know a product', { items: [], paging: { totalCount: 0 } }],
  ['has no number', { items: [], paging: {} }],
])('a list that %s proves nothing', async (_, success) => {
  noExport()
  setup.api.fail(LIST, { body: { resultType: 'SUCCESS', success } })
  await expect(scan({ known: codes(shop()), listFallback: true })).rejects.toThrow('끝까지 읽지 못했습니다')
})

// Although the list is due here, the scan must not fall back to it: the login error has to reach
// the caller as it is.
test('a lost login ends the scan', async () => {
  setup.api.fail(EXPORT, { status: 401 })
  await expect(scan({ listFallback: true })).rejects.toMatchObject({ cls: 'auth' })
})
