import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { BULK_TEMPLATE_HEADERS } from '../../../shared/products/naver/bulk-headers'
import type { BulkRow } from '../../../shared/products/naver/bulk-row'
import { readWorkbook } from '../../base/workbook'
import { unzip, zip } from '../../base/zip'
import { buildRegisterWorkbook, isCenterForm } from './register-workbook'

const form = join(import.meta.dirname, '../../../assets/templates/naver-bulk-register.xlsx')
const folder = mkdtempSync(join(tmpdir(), 'workbook-'))
afterAll(() => rmSync(folder, { recursive: true }))

const row = (cells: BulkRow['cells']): BulkRow => ({
  productId: 'W1A2B3C',
  productName: '컵',
  salePrice: 1000,
  category: '1',
  optionKind: 'none',
  cells,
})

const sheetOf = async (workbook: Uint8Array) =>
  new TextDecoder().decode(await (await unzip(workbook)).get('xl/worksheets/sheet1.xml')?.bytes())

test('products stand below the headings of the form, whatever their texts hold', async () => {
  const texts = `A&B <p a="1">'$&'</p>\r\nnext\u0000\u000B${'😀'.slice(0, 1)} 😀`
  const rows = [
    row({ '판매자 상품코드': 'QV_W1A2B3C', 카테고리코드: '0012' }),
    row({ 판매가: 12.5, 상세설명: texts }),
  ]
  const workbook = await buildRegisterWorkbook(rows, form)
  const [sheet, guide] = await readWorkbook(workbook)
  expect(guide?.name).toBe('임시 양식')
  const [, headers, first = [], second = []] = sheet?.rows ?? []
  expect(headers).toEqual(BULK_TEMPLATE_HEADERS)
  expect(sheet?.rows).toHaveLength(4)
  expect(first.slice(0, 2)).toEqual(['QV_W1A2B3C', '0012'])
  expect(second[4]).toBe(12.5)
  expect(second[24]).toBe(`A&B <p a="1">'$&'</p>\nnext 😀`)

  const xml = await sheetOf(workbook)
  expect(xml).toContain('<dimension ref="A1:CO4"/>')
  expect(xml).toContain('<mergeCells')
  expect(xml).not.toMatch(/dataValidation|hyperlink|이 행부터/)
  // Empty cells are written, too.
  expect(xml.match(/<c r="[A-Z]+4"/g)).toHaveLength(BULK_TEMPLATE_HEADERS.length)
})

test('neither the form that we have made nor another file is taken for that of the center', async () => {
  expect(await isCenterForm(form)).toBe(false)
  const other = join(folder, 'page.xlsx')
  writeFileSync(other, '<html>')
  expect(await isCenterForm(other)).toBe(false)
})

test('at most 500 products fit, and no number may be missing', async () => {
  const error = '엑셀은 1~500개 상품씩 생성합니다.'
  const some = (count: number) =>
    buildRegisterWorkbook(
      Array.from({ length: count }, () => row({})),
      form,
    )
  await expect(some(0)).rejects.toThrow(error)
  await expect(some(501)).rejects.toThrow(error)
  expect(await sheetOf(await some(500))).toContain('ref="A1:CO502"')
  const broken = buildRegisterWorkbook([row({ 판매가: Number.NaN })], form)
  await expect(broken).rejects.toThrow('엑셀 숫자 값이 올바르지 않습니다.')
})

test.each([
  [
    'two columns have changed places',
    (xml: string) => xml.replace('재고수량', '판매가').replace('판매가', '재고수량'),
  ],
  ['it has no headings', (xml: string) => xml.replace(/<row r="2"[\s\S]*?<\/row>/, '<row r="2"/>')],
])('a form is refused when %s', async (_, change) => {
  const files = await unzip(await buildRegisterWorkbook([row({})], form))
  const changed = [...files].map(async ([name, file]) => {
    const xml = new TextDecoder().decode(await file.bytes())
    return [name, [new TextEncoder().encode(name.endsWith('sheet1.xml') ? change(xml) : xml)]] as const
  })
  const other = join(folder, 'other.xlsx')
  writeFileSync(other, await zip(await Promise.all(changed)))
  await expect(buildRegisterWorkbook([row({})], other)).rejects.toThrow('양식 헤더가 올바르지 않습니다')
})
