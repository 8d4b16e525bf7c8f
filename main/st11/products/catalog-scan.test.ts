import { beforeEach, expect, test } from 'vitest'
import { fakeClock } from '../../base/fake-clock'
import { zip } from '../../base/zip'
import { hanaSt11 } from '../../../stand-ins/seed'
import { standInSt11 } from '../../../stand-ins/st11'
import { workbooks } from '../../../stand-ins/st11/workbooks'
import { directPage } from '../../../tools/testing/st11-direct'
import { recordedLog } from '../../diagnostics/recorded-log'
import type { St11Center } from '../center/st11-center'
import { parseSt11ProductExcel, readDownloadUrl, readExcelRequests } from './product-export'
import { st11Scan } from './catalog-scan'

const LIST = 'GET /product/SellProductAjaxAction.tmall'
const REQUESTS = 'GET /product/bruce/selleroffice/v1/product-list/'
let st11: ReturnType<typeof standInSt11>
let scan: (listFallback?: boolean) => Promise<unknown>

beforeEach(() => {
  st11 = standInSt11()
  const page = directPage(st11)
  const clock = fakeClock()
  const read = st11Scan({
    clock: { now: () => clock.now(), sleep: async () => {} },
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- the scan only asks the page
    center: {
      work: async (_storeId: string, _job: object, task: (own: typeof page) => unknown) => task(page),
    } as unknown as St11Center,
    http: {
      async download(address) {
        const { pathname, searchParams } = new URL(address)
        const call = { time: Date.now(), host: '', method: 'GET', headers: {}, cookies: {}, body: {} }
        const query = Object.fromEntries(searchParams)
        const { answer } = await st11.files.handle({ ...call, path: pathname, query, bytes: Buffer.alloc(0) })
        return { status: answer.status, headers: {}, bytes: Buffer.from(answer.body) }
      },
    },
  })
  scan = (listFallback = false) => read('s', { known: new Map(), checkpoint() {}, listFallback })
})

const stock = () => {
  const own = st11.products.get(hanaSt11.sellerNo) ?? []
  own.push(
    ...Array.from({ length: 1500 }, (_, index) => ({
      ...own[0]!,
      prdNo: index + 1,
      sellerPrdCd: 'QV_W00000A',
    })),
  )
  own.push({ ...own[0]!, prdNo: 5001, selStatCd: '105' }, { ...own[0]!, prdNo: 5002, selStatCd: '104' })
  return own
}

test('the export and the list name the same products', async () => {
  const own = stock()
  const living = own.filter(({ selStatCd }) => selStatCd !== '105').map(({ prdNo }) => String(prdNo))
  const exported = await scan()
  expect(exported).toHaveLength(living.length)
  expect(exported).toContainEqual({
    id: '5002',
    channelNos: ['5002'],
    name: own[0]?.prdNm,
    code: own[0]?.sellerPrdCd,
  })
  expect(st11.office.calls(LIST)).toEqual([])
  // Before the order, while it is written, and when it is there.
  expect(st11.apis.calls(REQUESTS)).toHaveLength(3)

  const log = recordedLog()
  st11.files.fail('GET /:name', { body: 'no archive' })
  const listed = await scan(true)
  const sorted = (rows: unknown) => (Array.isArray(rows) ? rows.map(({ id }) => String(id)).toSorted() : rows)
  expect(sorted(listed)).toEqual(sorted(exported))
  expect(log).toMatchObject([{ code: 'ST11_EXCEL_FORMAT', message: expect.stringContaining('zip 아님') }])
})

test.each([
  [
    'is cut off',
    () =>
      st11.office.fail('GET /product/SellProductAction.tmall?method=getSellProductList', {
        times: 1,
        body: ['ALL', 'LIVE', 'SOLDOUT', 'CLOSE']
          .map((key) => `searchSumData('${key}')<em>900</em>`)
          .join(''),
      }),
    '잘린 파일일 수 있습니다',
  ],
  [
    'failed',
    () => st11.apis.fail(REQUESTS, { skip: 1, body: [{ requestId: 'new', status: 'Write_Fail' }] }),
    '실패입니다(Write_Fail)',
  ],
  [
    'has a strange state',
    () => st11.apis.fail(REQUESTS, { skip: 1, body: [{ requestId: 'new', status: 'LOST' }] }),
    '예상과 다릅니다(LOST)',
  ],
])('an export that %s leaves the catalog as it was', async (_, arrange, message) => {
  const log = recordedLog()
  arrange()
  await expect(scan()).rejects.toThrow('상품 엑셀을 받지 못해 이번 점검은 건너뜁니다')
  expect(log).toMatchObject([{ message: expect.stringContaining(message) }])
})

test('more products than the office lists are no list', async () => {
  st11.apis.fail(REQUESTS, { status: 500 })
  const own = st11.products.get(hanaSt11.sellerNo) ?? []
  own.push(...Array.from({ length: 10_000 }, (_, index) => ({ ...own[0]!, prdNo: index + 1 })))
  await expect(scan(true)).rejects.toThrow('11번가 상품이 10,000개를 넘어')
})

test('only a ready file of its own kind is taken', () => {
  const request = { requestId: 'a', status: 'complete', downloadable: 'true' }
  expect(readExcelRequests([request])).toEqual([{ ...request, downloadable: false }])
  for (const bad of [null, {}, [{ requestId: '' }], [{ requestId: 'a' }]]) {
    expect(() => readExcelRequests(bad)).toThrow('형식이 바뀌었습니다')
  }
  const good = 'https://files.s3.amazonaws.com/a.zip?key=secret'
  expect([good, ` "${good}" `].map(readDownloadUrl)).toEqual([good, good])
  for (const bad of ['', '"', '{}', good.replace('https', 'http'), good.replace('.com', '.com.example')]) {
    expect(() => readDownloadUrl(bad)).toThrow(/^(?!.*secret)/)
  }
})

test('a workbook is read by the names of its columns', async () => {
  const product = { ...st11.products.get(hanaSt11.sellerNo)![0]!, prdNo: 7 }
  const archive = await workbooks('a', [product, { ...product, selStatCd: '108' }])
  expect(await parseSt11ProductExcel(archive)).toMatchObject([{ id: '7', channelNos: ['7'] }])
  const file = (name: string, text: string) => [name, [new TextEncoder().encode(text)]] as const
  await expect(parseSt11ProductExcel(await zip([file('__MACOSX/a.xlsx', '')]))).rejects.toThrow(
    'xlsx 파일이 없습니다',
  )
  await expect(parseSt11ProductExcel(await zip([file('a.XLSX', 'no')]))).rejects.toThrow('xlsx 아님')
  const sheet =
    '<worksheet><sheetData><row><c t="str"><v> 상품번호 </v></c><c><v>1</v></c></row></sheetData></worksheet>'
  const other = await zip([
    file('xl/workbook.xml', '<workbook><sheets><sheet name="x" r:id="r"/></sheets></workbook>'),
    file(
      'xl/_rels/workbook.xml.rels',
      '<Relationships><Relationship Id="r" Target="s.xml"/></Relationships>',
    ),
    file('xl/s.xml', sheet),
  ])
  await expect(parseSt11ProductExcel(await zip([['a.xlsx', [other]]]))).rejects.toMatchObject({
    message:
      '11번가 상품 엑셀에서 열을 찾지 못했습니다(없는 열: 판매자상품코드 · 상품명 · 판매상태 / 머리글: 상품번호 | 1)',
    headers: ['상품번호', '1'],
  })
})
