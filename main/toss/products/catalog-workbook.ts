/*
 * Turns the product workbook of the Toss center into one entry for each product. The sheets are
 * searched in order for a heading row, and the first one found decides the columns and the sheet;
 * later sheets are not read. The rows below it are then merged by product id, as a product has a
 * row for each item. Without a heading row the caller gets an `ExcelFormatError` that lists short
 * labels from the top of the sheets.
 */
import { tossProductCodeFromItems } from '../../../shared/toss/products/product'
import { messageOf } from '../../base/errors'
import { type Cell, readWorkbook, type Sheet } from '../../base/workbook'
import type { ScannedProduct } from '../../market/products/catalog'
import { ExcelFormatError } from '../../market/products/spreadsheet'

/** The first rows may hold a title and notes. */
const MOST_HEADER_ROWS = 30
/**
 * These four limit what the error tells: the top rows of each sheet that are looked at, the number
 * of labels, the length of one, and the length of the joined text.
 */
const LABEL_ROWS = 5
const MOST_LABELS = 40
const LONGEST_LABEL = 20
const LONGEST_LIST = 600

/** Reads the products in a file of the center, which has a row for each of their items. */
export async function parseTossProductExcel(bytes: Uint8Array): Promise<ScannedProduct[]> {
  const sheets = await readWorkbook(bytes).catch((error: unknown) => {
    throw new ExcelFormatError(`토스 상품 엑셀 파일을 읽지 못했습니다: ${messageOf(error)}`)
  })
  return productsIn(sheets)
}

/**
 * A sheet with headings and nothing below gives an empty array, while a workbook without headings
 * throws.
 */
export function productsIn(sheets: readonly Sheet[]): ScannedProduct[] {
  const labels: string[] = []
  for (const { rows } of sheets) {
    for (const [index, row] of rows.slice(0, MOST_HEADER_ROWS).entries()) {
      const columns = columnsIn(row)
      if (columns !== undefined) return productsBelow(rows, index, columns)
      if (index < LABEL_ROWS) labels.push(...row.map(textIn).filter(isLabel))
    }
  }
  const headers = labels.slice(0, MOST_LABELS)
  const found = headers.join(' | ').slice(0, LONGEST_LIST) || '(없음)'
  throw new ExcelFormatError(
    `토스 상품 엑셀에서 상품 번호·관리코드 열을 찾지 못했습니다. 찾은 머리글: ${found}`,
    headers,
  )
}

/** The message goes to the log, so it must name no product and no address. */
const isLabel = (text: string) => text !== '' && text.length <= LONGEST_LABEL && !/^(\d|qv_)/i.test(text)

/**
 * Missing cells and numbers such as NaN become empty text, so they count as no value instead of as
 * the text 'NaN'.
 */
const textIn = (cell: Cell = ''): string =>
  typeof cell === 'number' && !Number.isFinite(cell) ? '' : String(cell).trim()

/**
 * Headings are compared without spaces, brackets, colons, asterisks and the words for required and
 * optional: '상품관리코드(필수)' becomes '상품관리코드'.
 */
const normalized = (cell: Cell) =>
  textIn(cell)
    .replaceAll(/[\s*()（）[\]:：]|필수|선택/g, '')
    .toLowerCase()

const ofItem = /옵션|품목|아이템|item/
/** Products are sold in categories and sent with templates, which have ids and codes, too. */
const ofOthers = /옵션|품목|아이템|item|카테고리|category|배송|템플릿|template/

/**
 * Spelled as `normalized` leaves them, in lower case and without spaces. An entry written
 * otherwise would never match.
 */
const names = {
  id: ['상품id', '상품번호', '토스상품id', '토스상품번호', 'productid', 'productno'],
  code: [
    '상품관리코드',
    '판매자상품코드',
    '판매자관리코드',
    '상품관리번호',
    '상품코드',
    'productmanagementcode',
    'sellerproductcode',
  ],
  itemCode: ['옵션관리코드', '품목관리코드', '아이템관리코드', '옵션코드', 'itemmanagementcode'],
  name: ['상품명', '토스상품명', 'productname'],
} as const

interface Columns {
  id: number
  code: number
  itemCode: number
  name: number
}

/** Undefined when the row names no columns. A column that is missing is -1. */
function columnsIn(row: readonly Cell[]): Columns | undefined {
  const headers = row.map(normalized)
  // The whole row is searched for an exact name before a similar one is accepted, so a similar
  // heading further left cannot win over the exact one.
  const column = (exact: readonly string[], alike: (header: string) => boolean = () => false) => {
    const place = headers.findIndex((header) => exact.includes(header))
    return place === -1 ? headers.findIndex((header) => header !== '' && alike(header)) : place
  }
  const columns = {
    id: column(
      names.id,
      (header) => header.includes('상품') && /id|번호/.test(header) && !ofOthers.test(header),
    ),
    code: column(names.code, (header) => header.includes('관리코드') && !ofOthers.test(header)),
    itemCode: column(names.itemCode, (header) => ofItem.test(header) && header.includes('관리코드')),
    name: column(names.name),
  }
  // An id column alone is not enough, because without a code column of either kind the products
  // could not be told apart as ours.
  const isHeader = columns.id !== -1 && (columns.code !== -1 || columns.itemCode !== -1)
  return isHeader ? columns : undefined
}

function productsBelow(rows: readonly Cell[][], header: number, columns: Columns): ScannedProduct[] {
  const products = new Map<string, { code: string; name: string; itemCodes: string[] }>()
  for (let index = header + 1; index < rows.length; index++) {
    const row = rows[index] ?? []
    // A missing column is -1, where a row has no cell, so its text is empty.
    const text = (column: number) => textIn(row[column])
    const id = text(columns.id)
    // Headers may come again, and a total at the end.
    if (!/^\d+$/.test(id)) continue
    // The map keeps the order in which ids first appear, and rows of one product need not stand
    // together.
    const product = products.get(id) ?? { code: '', name: '', itemCodes: [] }
    products.set(id, product)
    // The first value that is not empty stays, so a later row fills a gap but does not replace
    // anything.
    product.code ||= text(columns.code)
    product.name ||= text(columns.name)
    const itemCode = text(columns.itemCode)
    if (itemCode !== '') product.itemCodes.push(itemCode)
  }
  return [...products].map(([id, { code, name, itemCodes }]) => {
    // The product's own code goes first. Item codes are used when it is empty, and if they give
    // none, the entry has no `code` at all.
    const own =
      code || tossProductCodeFromItems(itemCodes.map((itemManagementCode) => ({ itemManagementCode })))
    return { id, channelNos: [id], ...(own && { code: own }), ...(name && { name }) }
  })
}
