/*
 * The file in which the SmartStore center exports a store's products. It has over a hundred columns, of which we need
 * three, and is read row by row, so that a large store's table is never in memory as a whole.
 */

/** The file is not what we know. The names of its columns help to find out why; they are no one's data. */
export class ProductCsvError extends Error {
  constructor(
    message: string,
    readonly headers: string[] = [],
  ) {
    super(message)
  }
}

export interface ExportedProduct {
  channelNo: string
  name?: string
  code?: string
}

const COLUMNS = ['상품번호(스마트스토어)', '판매자상품코드', '상품명'] as const

const COMMA = 44
const QUOTE = 34
const LINE_FEED = 10
const RETURN = 13

/** Calls `onRow` with the fields of each row. */
export function readCsv(text: string, onRow: (fields: string[]) => void) {
  let at = text.startsWith('\uFEFF') ? 1 : 0
  /** Past the end of the text it is not a number, which equals nothing. */
  const code = () => text.charCodeAt(at)
  const endsField = () => at >= text.length || code() === COMMA || code() === LINE_FEED || code() === RETURN

  const plain = () => {
    const start = at
    while (!endsField()) at += 1
    return text.slice(start, at)
  }
  const quoted = () => {
    let field = ''
    for (;;) {
      const start = at + 1
      at = text.indexOf('"', start)
      if (at === -1) throw new ProductCsvError('스마트스토어 상품 엑셀 CSV의 따옴표가 닫히지 않았습니다.')
      field += text.slice(start, at)
      at += 1
      if (endsField()) return field
      // Two quotes stand for one.
      if (code() !== QUOTE) {
        throw new ProductCsvError('스마트스토어 상품 엑셀 CSV의 따옴표 뒤에 잘못된 글자가 있습니다.')
      }
      field += '"'
    }
  }

  while (at < text.length) {
    const fields = [code() === QUOTE ? quoted() : plain()]
    while (code() === COMMA) {
      at += 1
      fields.push(code() === QUOTE ? quoted() : plain())
    }
    if (code() === RETURN) at += 1
    if (code() === LINE_FEED) at += 1
    onRow(fields)
  }
}

/** Returns the products in the order of the file, each once. */
export function productsInCsv(text: string): ExportedProduct[] {
  const products = new Map<string, ExportedProduct>()
  let columns: number[] | undefined
  readCsv(text, (fields) => {
    if (columns === undefined) {
      columns = columnsIn(fields.map((label) => label.trim()))
      return
    }
    const [channelNo = '', code, name] = columns.map((column) => fields[column]?.trim())
    // The center repeats the line with the names of the columns.
    if (!/^\d+$/.test(channelNo) || products.has(channelNo)) return
    products.set(channelNo, { channelNo, ...(name && { name }), ...(code && { code }) })
  })
  if (columns === undefined) throw new ProductCsvError('스마트스토어 상품 엑셀 파일이 비어 있습니다.')
  return [...products.values()]
}

function columnsIn(labels: readonly string[]): number[] {
  const columns = COLUMNS.map((name) => labels.indexOf(name))
  if (!columns.includes(-1)) return columns
  throw new ProductCsvError(
    `스마트스토어 상품 엑셀에서 열(${COLUMNS.join('·')})을 찾지 못했습니다 — 파일 형식이 바뀌었을 수 있습니다.`,
    labels.slice(0, 40).map((label) => label.slice(0, 40)),
  )
}
