import {
  ST11_BULK_FLAGS,
  ST11_BULK_GROUPS,
  ST11_BULK_HEADERS,
} from '../../../shared/st11/products/bulk-columns'
import { ST11_BULK_CHUNK, type St11BulkCells, tooLongText } from '../../../shared/st11/products/bulk-row'

export const SHEET = '대량등록 양식'

/** Fills the office's form for new products. It takes only the old Excel format. */
export async function buildSt11Workbook(rows: readonly St11BulkCells[]): Promise<Uint8Array> {
  if (rows.length < 1 || rows.length > ST11_BULK_CHUNK) {
    throw new Error(`대량등록 엑셀은 1~${ST11_BULK_CHUNK}행만 허용됩니다 (요청: ${rows.length}행)`)
  }
  const known = new Set<string>(ST11_BULK_HEADERS.filter((header) => header !== ''))
  for (const [header, cell] of rows.flatMap((row) => Object.entries(row))) {
    if (!known.has(header)) throw new Error(`알 수 없는 헤더 키입니다: ${header}`)
    const refusal = tooLongText(header, cell)
    if (refusal !== undefined) throw new Error(refusal)
  }
  const cells = rows.map((row) =>
    ST11_BULK_HEADERS.map((header) => (header === '' ? '' : (row[header] ?? ''))),
  )
  return writeXls(SHEET, [ST11_BULK_GROUPS, ST11_BULK_HEADERS, ST11_BULK_FLAGS, ...cells])
}

/** Texts stay texts, also those that look like formulas or numbers. */
async function writeXls(name: string, rows: readonly (readonly (string | number)[])[]): Promise<Uint8Array> {
  // The library is large, and most runs of the application don't need it.
  const { utils, write } = await import('@e965/xlsx')
  const workbook = utils.book_new()
  utils.book_append_sheet(workbook, utils.aoa_to_sheet(rows.map((row) => [...row])), name)
  const bytes: unknown = write(workbook, { bookType: 'biff8', type: 'buffer' })
  if (bytes instanceof Uint8Array) return bytes
  throw new Error('the workbook was not written')
}
