import { read, utils } from '@e965/xlsx'
import {
  ST11_BULK_FLAGS,
  ST11_BULK_GROUPS,
  ST11_BULK_HEADERS,
  type St11BulkHeader,
} from '../../shared/st11/products/bulk-columns'

/** A product as it stands in an uploaded form. Blank cells are empty texts. */
export type UploadedRow = Record<St11BulkHeader, string | number>

const SHEET = '대량등록 양식'
const OLD_EXCEL = 'd0cf11e0a1b11ae1'

/** The only file of a form with several parts. Undefined when the form is another one. */
export function uploadedFile(body: unknown, contentType = ''): Buffer | undefined {
  if (!Buffer.isBuffer(body)) return undefined
  const [, boundary] = /boundary=([^;]+)/.exec(contentType) ?? []
  const parts = body.toString('latin1').split(`--${boundary}`).slice(1, -1)
  const [head = '', ...content] = (parts[0] ?? '').split('\r\n\r\n')
  const isFile =
    parts.length === 1 &&
    /name="excelFile"; filename="products\.xls"/.test(head) &&
    /content-type: application\/vnd\.ms-excel/i.test(head)
  return isFile ? Buffer.from(content.join('\r\n\r\n').slice(0, -2), 'latin1') : undefined
}

/** Reads a form of new products as strictly as the office. Undefined when it is no such form. */
export function uploadedRows(file: Uint8Array): UploadedRow[] | undefined {
  if (Buffer.from(file.subarray(0, 8)).toString('hex') !== OLD_EXCEL) return undefined
  const sheet = read(file).Sheets[SHEET]
  if (sheet === undefined) return undefined
  const rows = utils.sheet_to_json<(string | number)[]>(sheet, { header: 1, defval: '' })
  const [groups = [], headers = [], flags = [], ...products] = rows
  const isForm =
    ST11_BULK_GROUPS.every((group, column) => (groups[column] ?? '') === group) &&
    ST11_BULK_HEADERS.every((header, column) => headers[column] === header) &&
    ST11_BULK_FLAGS.every((flag, column) => flags[column] === flag)
  if (!isForm) return undefined
  return products.map((cells) => {
    const named = ST11_BULK_HEADERS.map((header, column) => [header, cells[column] ?? ''])
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- every header has its cell now
    return Object.fromEntries(named) as UploadedRow
  })
}

/** Columns that must be filled, whatever the product is. */
export const REQUIRED = ST11_BULK_HEADERS.filter((_, column) => ST11_BULK_FLAGS[column] === '필수')
