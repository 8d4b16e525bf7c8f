import { SaxesParser } from 'saxes'
import { fromBufferPromise } from 'yauzl'
import { buffer } from 'node:stream/consumers'
import { BULK_TEMPLATE_HEADERS, type BulkHeader } from '../../../shared/products/naver/bulk-headers'
import { badRequest } from '../demands'

/** A product as it stands in an uploaded form. Blank cells are empty texts. */
export type UploadedRow = Record<BulkHeader, string>

const SHEET = 'xl/worksheets/sheet1.xml'
const FIRST_ROW = 3

/** Reads a form for registering many products as strictly as the center: any other file is refused as a whole. */
export async function uploadedRows(file: Buffer): Promise<UploadedRow[]> {
  const rows = await sheetOf(file).catch((error: unknown) => {
    throw badRequest(`엑셀 파일을 읽을 수 없습니다. (${String(error)})`)
  })
  const headers = rows.get(FIRST_ROW - 1)
  if (!headers || BULK_TEMPLATE_HEADERS.some((header, column) => headers[column] !== header)) {
    throw badRequest('상품 일괄등록 양식이 아닙니다.')
  }
  const products = [...rows].filter(([number]) => number >= FIRST_ROW)
  if (products.length === 0 || products.length > 500)
    throw badRequest('상품은 1~500개까지 등록할 수 있습니다.')
  return products.map(([, cells]) => {
    const named = BULK_TEMPLATE_HEADERS.map((header, column) => [header, cells[column] ?? ''])
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- every header has its cell now
    return Object.fromEntries(named) as UploadedRow
  })
}

/** The column of a cell such as `AA3`, counted from 0. */
const columnOf = (address = '') =>
  (address.match(/[A-Z]/g) ?? []).reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0) - 1

/** The cells of each row, by the row's number. */
async function sheetOf(file: Buffer): Promise<Map<number, string[]>> {
  const zip = await fromBufferPromise(file)
  const rows = new Map<number, string[]>()
  for await (const entry of zip.eachEntry()) {
    if (entry.fileName !== SHEET) continue
    const xml = await buffer(await zip.openReadStreamPromise(entry))
    let cells: string[] = []
    let cell = { column: 0, isText: true }
    const parser = new SaxesParser()
    parser.on('opentag', ({ name, attributes }) => {
      if (name === 'row') rows.set(Number(attributes.r), (cells = []))
      if (name === 'c') cell = { column: columnOf(attributes.r), isText: attributes.t === 'inlineStr' }
    })
    parser.on('text', (text) => {
      // A code in a number cell loses its leading zeros.
      cells[cell.column] = cell.isText ? (cells[cell.column] ?? '') + text : String(Number(text))
    })
    parser.write(xml.toString()).close()
    return rows
  }
  throw new Error('no sheet')
}
