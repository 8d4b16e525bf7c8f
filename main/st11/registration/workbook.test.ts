import { read, utils } from '@e965/xlsx'
import { expect, test } from 'vitest'
import { ST11_BULK_HEADERS } from '../../../shared/st11/products/bulk-columns'
import { buildSt11Workbook } from './workbook'

test('the office gets its own form, with texts as texts and numbers as numbers', async () => {
  const row = { '판매자 상품코드': 'QV_W1A2B3C', 상품명: '=1+1 "컵"', 판매가: 21_400, 원산지: '03' }
  const bytes = await buildSt11Workbook(Array.from({ length: 20 }, () => row))
  // An old Excel file, not a zip archive.
  expect([...bytes.subarray(0, 8)]).toEqual([0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1])

  const { SheetNames, Sheets } = read(bytes)
  expect(SheetNames).toEqual(['대량등록 양식'])
  const sheet = Sheets['대량등록 양식'] ?? {}
  const rows = utils.sheet_to_json<unknown[]>(sheet, { header: 1, defval: '' })
  expect(rows).toHaveLength(23)
  const [groups = [], headers = [], flags = [], first = []] = rows
  expect(headers.slice(0, 117)).toEqual(ST11_BULK_HEADERS)
  expect([groups[0], groups[81], groups[82], flags[0], flags[116]]).toEqual([
    '버전',
    '구매/혜택 조건',
    '',
    'ver. 2.50',
    '',
  ])
  const cells = Object.fromEntries(first.map((cell, column) => [headers[column], cell]))
  expect(cells).toMatchObject({ ...row, 브랜드: '' })
  expect(sheet.E4).toMatchObject({ t: 's' })
  expect(sheet.AC4).toMatchObject({ t: 'n' })
  expect(Object.values(sheet).some((cell) => Object(cell).f !== undefined)).toBe(false)
})

test.each([
  [[], '대량등록 엑셀은 1~20행만 허용됩니다 (요청: 0행)'],
  [Array.from({ length: 21 }, () => ({})), '(요청: 21행)'],
  [[{ 상품명: '가'.repeat(256) }], '엑셀 셀은 255자를 초과할 수 없습니다 (상품명: 256자)'],
  [[Object.fromEntries([['', '값']])], '알 수 없는 헤더 키입니다'],
])('refuses %j', async (rows, message) => {
  await expect(buildSt11Workbook(rows)).rejects.toThrow(message)
})
