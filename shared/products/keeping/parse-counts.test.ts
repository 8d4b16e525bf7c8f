import { expect, test } from 'vitest'
import { parseProductCounts, parseProductStatusCounts } from './parse-counts'

const card = { onSaleProductCount: '1,234', onOutOfStockProductCount: ' 997 ', modifyRequestProductCount: 0 }

test('numbers are read as the center writes them', () => {
  expect(parseProductCounts(card)).toEqual({
    ok: true,
    counts: { onSale: 1234, outOfStock: 997, modifyRequest: 0 },
  })
  expect(parseProductStatusCounts({ SALE: '10', OUTOFSTOCK: 5, DELETE: 9 })).toMatchObject({
    counts: { sale: 10, outOfStock: 5, wait: 0, total: 15 },
  })
  expect(parseProductStatusCounts({})).toMatchObject({ counts: { total: 0 } })
})

test.each<[ReturnType<typeof parseProductCounts | typeof parseProductStatusCounts>, string, string]>([
  [parseProductCounts({ ...card, onSaleProductCount: '1,23' }), 'value', 'onSale="9,99"'],
  [parseProductCounts({ ...card, onSaleProductCount: -1 }), 'value', 'onSale="-9"'],
  [parseProductCounts({ ...card, onSaleProductCount: null }), 'shape', 'onSaleProductCount:string|number'],
  [parseProductStatusCounts([]), 'shape', '상품 상태 맵:object'],
  [parseProductStatusCounts({ data: {} }), 'shape', '상품 상태 키 필요'],
  [parseProductStatusCounts({ SALE: null }), 'shape', 'SALE:string|number'],
  [parseProductStatusCounts({ SALE: 1.5 }), 'value', 'sale="9.9"'],
])('what is no number of products is never read as one: %j', (parsed, kind, detail) => {
  expect(parsed).toMatchObject({ ok: false, kind, detail: expect.stringContaining(detail) })
})
