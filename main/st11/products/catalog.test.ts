import { beforeEach, expect, test } from 'vitest'
import { standInSt11 } from '../../../stand-ins/st11'
import { hanaSt11 } from '../../../stand-ins/seed'
import { directPage } from '../../../tools/testing/st11-direct'
import {
  countSt11Selling,
  countSt11Statuses,
  deleteSt11Products,
  findSt11ByCodes,
  findSt11ByPrdNos,
  getSt11Detail,
  listSt11SellingProducts,
  parseSt11ProductSummary,
  stopSt11Products,
  updateSt11Product,
} from './catalog'

const LIST = 'GET /product/SellProductAjaxAction.tmall'
const STOP = 'POST /product/SellProductAction.tmall'
const REMOVE = 'POST /product/SellProductAjaxAction.tmall'
let st11: ReturnType<typeof standInSt11>
let page: ReturnType<typeof directPage>

/** Lets the shop sell this many products more. Returns the numbers of all. */
function stock(count: number, change = {}): number[] {
  const own = st11.products.get(hanaSt11.sellerNo) ?? []
  const [first] = own
  if (first === undefined) throw new Error('the shop sells nothing')
  for (let index = 0; index < count; index++) {
    own.push({ ...first, prdNo: 9_000_001 + index, sellerPrdCd: `QV_X${index}`, ...change })
  }
  return own.map(({ prdNo }) => prdNo)
}

beforeEach(() => {
  st11 = standInSt11()
  page = directPage(st11)
})

test('lists and counts page by page, and stops where the office does', async () => {
  const all = stock(1200)
  const [first, last] = [await listSt11SellingProducts(page), await listSt11SellingProducts(page, 2)]
  expect([first.rows.length, first.more, last.more]).toEqual([500, true, false])
  expect(last.rows.at(-1)?.prdNo).toBe(all.at(-1))
  expect(await countSt11Selling(page)).toBe(all.length)
  stock(9000, { selStatCd: '104' })
  st11.office.forgetCalls()
  stock(3000, { selStatCd: '104' })
  expect(await countSt11Selling(page)).toBe(all.length + 10_000)
  expect(st11.office.calls(LIST)).toHaveLength(3 + 20)
})

test('finds products in batches, whatever their status', async () => {
  const numbers = stock(120, { selStatCd: '105' }).slice(-120)
  const found = await findSt11ByPrdNos(page, [...numbers, 'gone'])
  expect(found.map(({ prdNo }) => prdNo)).toEqual(numbers)
  expect(st11.office.calls(LIST).map(({ query }) => query.limit)).toEqual(['50', '50', '50'])
})

test('finds every product with a code, and takes no list that ignores the search for an answer', async () => {
  stock(2, { sellerPrdCd: 'QV_TWICE' })
  const found = await findSt11ByCodes(page, ['QV_TWICE', 'qv_twice', 'QV_GONE'])
  expect([...found].map(([code, rows]) => [code, rows.length])).toEqual([['QV_TWICE', 2]])
  st11.office.forgetCalls()
  const row = { prdNo: 1, sellerPrdCd: 'other' }
  const body = JSON.stringify({ DATA_LIST: Array.from({ length: 50 }, () => row), TOTAL_COUNT: 5000 })
  st11.office.fail(LIST, { body })
  await expect(findSt11ByCodes(page, ['QV_TWICE'])).rejects.toMatchObject({ cls: 'upstream' })
  expect(st11.office.calls(LIST)).toHaveLength(1)
  await expect(findSt11ByPrdNos(page, [2])).rejects.toMatchObject({ cls: 'upstream' })
})

test('nothing is asked for no products', async () => {
  await findSt11ByPrdNos(page, [])
  await findSt11ByCodes(page, [])
  await stopSt11Products(page, [])
  await deleteSt11Products(page, [])
  expect(st11.office.calls()).toEqual([])
})

test.each(['null', '({"TOTAL_COUNT":0})'])(
  'a list without rows is a change of the office: %s',
  async (body) => {
    st11.office.fail(LIST, { body })
    await expect(listSt11SellingProducts(page)).rejects.toMatchObject({
      message: '11번가 상품 목록 응답을 읽지 못했습니다.',
      cls: 'drift',
    })
  },
)

test('the numbers of products come from the screen, and a missing one is never 0', async () => {
  stock(1300)
  stock(7, { selStatCd: '105' })
  expect(await countSt11Statuses(page)).toEqual({ total: 1316, sale: 1309, outOfStock: 0, suspension: 7 })
  const link = (key: string, after: string) => `<a onclick='searchSumData( "${key}" )'>x</a>${after}`
  const rest = ['LIVE', 'SOLDOUT'].map((key) => link(key, '<EM id=1> 2 </EM>')).join('')
  const screen = (close: string) => `${link('ALL', '<em>1,234</em>')}${rest}${link('CLOSE', close)}`
  expect(parseSt11ProductSummary(screen('<em>5</em>'))).toMatchObject({ total: 1234, suspension: 5 })
  for (const bad of ['', '<em>1,23</em>', `${' '.repeat(600)}<em>5</em>`, link('OTHER', '<em>5</em>')]) {
    expect(() => parseSt11ProductSummary(screen(bad))).toThrow(
      '상품 요약(전체·판매중·품절·판매중지)을 읽지 못했습니다',
    )
  }
})

test('stops and removes in batches, and trusts only what the office says of its own result', async () => {
  const numbers = stock(250).slice(-250)
  await expect(deleteSt11Products(page, numbers)).rejects.toThrow(
    '11번가 상품 삭제 실패: 판매중인 상품은 삭제할 수 없습니다.',
  )
  st11.office.fail(STOP, {
    skip: 2,
    times: 1,
    body: '<script>var msg = "권한이 없습니다."; if (msg == "SAVE_OK") {}</script>',
  })
  await expect(stopSt11Products(page, numbers)).rejects.toThrow('11번가 상품 판매중지 실패: 권한이 없습니다.')
  expect(st11.office.calls(STOP)).toHaveLength(3)
  const statuses = (await findSt11ByPrdNos(page, numbers)).map(({ selStatCd }) => selStatCd)
  expect(statuses.filter((status) => status === '105')).toHaveLength(200)

  await deleteSt11Products(page, numbers.slice(0, 200))
  expect(await findSt11ByPrdNos(page, numbers)).toHaveLength(50)
  st11.office.fail(REMOVE, { body: '{"success":"true"}' })
  await expect(deleteSt11Products(page, [1])).rejects.toThrow('센터가 결과를 알리지 않았습니다.')
})

test('a product is sent back whole, and nothing else is taken for one', async () => {
  const [, productNo = 0] = stock(0)
  const detail = await getSt11Detail(page, productNo)
  await updateSt11Product(page, productNo, { ...detail, stockQuantity: 0 })
  expect(await findSt11ByPrdNos(page, [productNo])).toMatchObject([{ stckQty: 0, selStatCd: '104' }])
  st11.apis.fail('GET /product/hulk/v2/product/:id/detail', { body: { data: null } })
  await expect(getSt11Detail(page, productNo)).rejects.toMatchObject({ cls: 'drift' })
})
