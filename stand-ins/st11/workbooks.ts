/*
 * Turns a list of products into an archive of workbooks: the list is cut into parts, listOf makes
 * a sheet of each, and pack gets them in the order of the list.
 */
import { pack, workbook } from '../workbook'
import type { Product } from './products'

const statusNames = new Map([
  ['103', '판매중'],
  ['104', '품절'],
  ['105', '판매중지'],
])

/** Of the 19 columns; the others are empty here. */
const HEAD = ['상품번호', '판매자상품코드', '상품명', '판매상태', '판매가', '재고수량', '등록일']
const COLUMNS = 19

/** Large stores get several files. */
const ROWS_PER_FILE = 1000

function listOf(products: readonly Product[]): Promise<Buffer> {
  // HEAD names seven columns, so the rest are headed 항목8 to 항목19.
  const head = Array.from({ length: COLUMNS }, (_, index) => HEAD[index] ?? `항목${index + 1}`)
  const rows = products.map(({ prdNo, sellerPrdCd, prdNm, selStatCd, selPrc, stckQty, createDt }) => [
    prdNo,
    sellerPrdCd,
    prdNm,
    statusNames.get(selStatCd) ?? '판매금지',
    selPrc,
    stckQty,
    createDt,
  ])
  return workbook('List', [head, ...rows])
}

/** An archive with a workbook for every thousand products. */
export async function workbooks(requestId: string, products: readonly Product[]): Promise<Uint8Array> {
  // 1000 products give one file, 1001 give two. An empty list still gives one, with only its head
  // row.
  const count = Math.max(1, Math.ceil(products.length / ROWS_PER_FILE))
  const files = await Promise.all(
    Array.from({ length: count }, async (_, index) => {
      const part = products.slice(index * ROWS_PER_FILE, (index + 1) * ROWS_PER_FILE)
      return [`${requestId}-${String(index + 1).padStart(2, '0')}.xlsx`, await listOf(part)] as const
    }),
  )
  return pack(files)
}
