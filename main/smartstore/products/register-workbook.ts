import { readFile } from 'node:fs/promises'
import { BULK_TEMPLATE_HEADERS } from '../../../shared/products/naver/bulk-headers'
import type { BulkRow } from '../../../shared/products/naver/bulk-row'
import { readWorkbook, type Sheet } from '../../base/workbook'
import { unzip, zip } from '../../base/zip'

/** How many products the center takes in one workbook. */
export const MOST_ROWS = 500
const SHEET = 'xl/worksheets/sheet1.xml'
/** Below the headings stand the center's explanations, which make room for the products. */
const FIRST_ROW = 3

/** A sheet of the form that holds the place of the center's own in development. */
const MADE_UP = '임시 양식'

/** Whether the center could take workbooks that are made from this file. */
export async function isCenterForm(path: string): Promise<boolean> {
  const file = await readFile(path)
  // The seller may have saved something else under its name.
  const sheets = await readWorkbook(file).catch(() => [])
  return hasHeaders(sheets) && !sheets.some(({ name }) => name === MADE_UP)
}

/**
 * Fills the center's form for registering many products, which is the file `path`. The center refuses workbooks that were
 * not made from its own.
 */
export async function buildRegisterWorkbook(rows: readonly BulkRow[], path: string): Promise<Uint8Array> {
  if (rows.length === 0 || rows.length > MOST_ROWS) throw new Error('엑셀은 1~500개 상품씩 생성합니다.')
  const form = await readFile(path)
  const files = await unzip(form)
  const sheet = await files.get(SHEET)?.bytes()
  if (sheet === undefined) throw new Error('상품 등록 엑셀 양식에 시트가 없습니다.')
  if (!hasHeaders(await readWorkbook(form))) throw badForm()
  const parts = partsOf(sheet.toString())
  const filled = [...files].map(async ([name, file]) => {
    const content = name === SHEET ? sheetWith(rows, parts) : [await file.bytes()]
    return [name, content] as const
  })
  return zip(await Promise.all(filled))
}

const badForm = () => new Error('상품 등록 엑셀 양식 헤더가 올바르지 않습니다.')

/** In a form with other columns a stock would become a price. */
function hasHeaders([sheet]: readonly Sheet[]): boolean {
  const plain = (text: unknown) => String(text).replaceAll(/\s/g, '')
  const isHeader = (row: readonly unknown[]) =>
    row.length === BULK_TEMPLATE_HEADERS.length &&
    BULK_TEMPLATE_HEADERS.every((header, column) => plain(header) === plain(row[column]))
  return sheet?.rows.some(isHeader) === true
}

const element = (name: string) => new RegExp(String.raw`<${name}\b[^>]*?(?:/>|>[\s\S]*?</${name}>)`, 'g')

/** The form's sheet without the center's explanations: what stands before, in and after its rows. */
function partsOf(sheet: string) {
  const [data = ''] = sheet.match(element('sheetData')) ?? []
  const start = sheet.indexOf(data)
  const isHeading = (row: string) => /^<row\b[^>]*\sr=["'][12]["']/.test(row) && row.endsWith('</row>')
  const headings = (data.match(element('row')) ?? []).filter(isHeading)
  if (!headings.some((row) => /^<row\b[^>]*\sr=["']2["']/.test(row))) throw badForm()
  const withoutHelp = (text: string) =>
    text.replaceAll(element('dataValidations'), '').replaceAll(element('hyperlinks'), '')
  return {
    before: withoutHelp(sheet.slice(0, start)),
    headings: headings.join(''),
    after: withoutHelp(sheet.slice(start + data.length)),
  }
}

/** Piece by piece, so that the application answers while hundreds of detail pages are packed. */
function* sheetWith(rows: readonly BulkRow[], { before, headings, after }: ReturnType<typeof partsOf>) {
  const encoder = new TextEncoder()
  const dimension = `<dimension ref="A1:${columnOf(BULK_TEMPLATE_HEADERS.length - 1)}${rows.length + FIRST_ROW - 1}"/>`
  yield encoder.encode(`${before.replace(/<dimension\b[^>]*\/>/, dimension)}<sheetData>${headings}`)
  for (const [index, row] of rows.entries()) yield encoder.encode(rowXml(row, index + FIRST_ROW))
  yield encoder.encode(`</sheetData>${after}`)
}

const rowXml = ({ cells }: BulkRow, number: number) => {
  const written = BULK_TEMPLATE_HEADERS.map((header, column) =>
    cellXml(`${columnOf(column)}${number}`, cells[header] ?? ''),
  )
  return `<row r="${number}">${written.join('')}</row>`
}

function cellXml(address: string, value: string | number): string {
  if (typeof value === 'string') {
    const text = `<t xml:space="preserve">${escapeXml(value)}</t>`
    return `<c r="${address}" t="inlineStr"><is>${text}</is></c>`
  }
  if (!Number.isFinite(value)) throw new Error('엑셀 숫자 값이 올바르지 않습니다.')
  return `<c r="${address}"><v>${value}</v></c>`
}

/** A (0) to Z, then AA and so on. */
const columnOf = (index: number): string =>
  (index < 26 ? '' : columnOf(Math.floor(index / 26) - 1)) + String.fromCodePoint(65 + (index % 26))

const entities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
}

/** Supplier's texts may hold characters that no XML file may, and one of them would spoil the whole workbook. */
const FORBIDDEN = /[^\t\n\r\u{20}-\u{D7FF}\u{E000}-\u{FFFD}\u{10000}-\u{10FFFF}]/gu

const escapeXml = (text: string) =>
  text
    .replaceAll(FORBIDDEN, '')
    .replaceAll(/\r\n?/g, '\n')
    .replaceAll(/[&<>"']/g, (character) => entities[character] ?? '')
