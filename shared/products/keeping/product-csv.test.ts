import { expect, test } from 'vitest'
import { productsInCsv, readCsv } from './product-csv'

const rowsOf = (text: string) => {
  const rows: string[][] = []
  readCsv(text, (row) => rows.push(row))
  return rows
}

test.each<[string, string[][]]>([
  ['\uFEFFa,b\r\nc,d\ne\rf', [['a', 'b'], ['c', 'd'], ['e'], ['f']]],
  ['"a,\r\n""b""",c', [['a,\r\n"b"', 'c']]],
  ['a"b,\n\nc,', [['a"b', ''], [''], ['c', '']]],
  ['', []],
])('%j is read as rows', (text, rows) => {
  expect(rowsOf(text)).toEqual(rows)
})

test.each([
  ['"a', '닫히지 않았습니다'],
  ['"a"b', '따옴표 뒤'],
])('%j is no row', (text, message) => {
  expect(() => rowsOf(text)).toThrow(message)
})

const HEAD = ',상품명 , 판매자상품코드,상품번호(스마트스토어)'

test('products are found by the names of the columns, each once, with their numbers as text', () => {
  const lines = [HEAD, ',컵, QV_W1,10000000001', HEAD, ',,,10000000001', ',,,10000000002', '', ',접시']
  expect(productsInCsv(lines.join('\r\n'))).toEqual([
    { channelNo: '10000000001', name: '컵', code: 'QV_W1' },
    { channelNo: '10000000002' },
  ])
  expect(() => productsInCsv('')).toThrow('비어 있습니다')
  const other = Array.from({ length: 50 }, () => 'x'.repeat(50)).join(',')
  expect(() => productsInCsv(other)).toThrow(
    expect.objectContaining({ headers: Array.from({ length: 40 }, () => 'x'.repeat(40)) }),
  )
})
