import { beforeEach, expect, test, vi } from 'vitest'
import type { LeftOutProduct } from '../../../shared/products/registration-record'
import { preparedProduct } from '../../../shared/products/testing'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import type { RegisteredProducts } from '../../market/products/catalog'
import { Candidates } from './candidates'
import { FakeCenter, poolOf, someStore } from './testing'

const catalog = { lookup: vi.fn<RegisteredProducts['lookup']>() }
let underWay: ReadonlySet<string>
beforeEach(() => {
  catalog.lookup.mockReset().mockReturnValue('absent')
  underWay = new Set()
})

const candidatesFrom = (center: FakeCenter, ...answers: PreparedProduct[][]) => {
  const randomProducts = vi.fn(async () => ({ items: answers.shift() ?? [] }))
  const candidates = new Candidates({
    center: center.visit,
    store: someStore,
    accountNo: '500',
    api: { randomProducts },
    catalog,
    underWay: () => underWay,
  })
  return { candidates, randomProducts }
}
const codesOf = (selected: readonly { product: PreparedProduct }[]) =>
  selected.map(({ product }) => product.productId)

test('no product is offered twice, however often the pool sends it', async () => {
  const answer = (...numbers: number[]) =>
    numbers.map((number) => preparedProduct({ productId: `W00000${number}` }))
  const answers = [answer(1, 1), answer(1), answer(2, 3, 2)]
  const { candidates, randomProducts } = candidatesFrom(new FakeCenter(), ...answers)
  const excluded: LeftOutProduct[] = []
  expect(codesOf(await candidates.random(3, excluded))).toEqual(['W000001', 'W000002', 'W000003'])
  expect(codesOf(await candidates.random(1, excluded))).toEqual([])
  expect(randomProducts.mock.calls.slice(0, 3)).toEqual([[5], [3], [3]])
  expect(randomProducts).toHaveBeenCalledTimes(8)
  expect(excluded).toEqual([])
})

test('a long search for restrictions lets other work have its turn', async () => {
  const center = new FakeCenter()
  const restriction = vi.fn(async () => ({}))
  center.port.restriction = restriction
  const category = (id: number) => ({ naver: { category: { id: String(id) } } })
  const products = poolOf(90).map((product, index) => ({ ...product, ...category(Math.floor(index / 2)) }))
  const { candidates } = candidatesFrom(center)
  expect(await candidates.among(products, 90, [])).toHaveLength(90)
  expect(restriction).toHaveBeenCalledTimes(45)
  expect(center.batches).toEqual([21, 20, 5])
})

test('a product that the store has is left out, and none is asked for beyond the need', async () => {
  const center = new FakeCenter()
  const { candidates } = candidatesFrom(center)
  await center.port.upload(new TextEncoder().encode(JSON.stringify([rowOf('W000002')])))
  const excluded: LeftOutProduct[] = []
  const products = [...poolOf(4), preparedProduct({ productId: 'W000009', images: [] })]
  expect(codesOf(await candidates.among(products, 2, excluded))).toEqual(['W000001', 'W000003'])
  expect(excluded).toMatchObject([{ productId: 'W000002', reason: '이미 등록된 상품입니다.' }])
})

test('a search by codes that comes empty does not bring products twice', async () => {
  const center = new FakeCenter()
  const { candidates } = candidatesFrom(center)
  await center.port.upload(new TextEncoder().encode(JSON.stringify([rowOf('W000001')])))
  center.port.findByCodes = async () => []
  const [listed] = center.products
  const rows: Record<string, string[]> = { W000001: listed?.channelNos ?? [], W000002: ['59999'] }
  catalog.lookup.mockImplementation((_storeId, itemKey) => {
    const channelNos = rows[itemKey]
    return channelNos ? [{ id: '1', channelNos }] : 'absent'
  })
  underWay = new Set(['W000003'])
  const excluded: LeftOutProduct[] = []
  // The second one was deleted in the center, and somebody wants it again.
  expect(codesOf(await candidates.among(poolOf(4), 4, excluded))).toEqual(['W000002', 'W000004'])
  expect(excluded.map(({ productId, reason }) => `${productId} ${reason.slice(0, 6)}`)).toEqual([
    'W000001 이미 등록된',
    'W000003 앞서 보낸 ',
  ])
})

test('what the store has is not chosen again while the center lists nothing', async () => {
  const { candidates } = candidatesFrom(new FakeCenter(), poolOf(3))
  catalog.lookup.mockImplementation((_storeId, itemKey) =>
    itemKey === 'W000002' ? [{ id: '1', channelNos: ['1'] }] : 'absent',
  )
  expect(codesOf(await candidates.random(3, []))).toEqual(['W000001', 'W000003'])
})

const rowOf = (productId: string) => ({ productId, cells: { '판매자 상품코드': `QV_${productId}` } })
