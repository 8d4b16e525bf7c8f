import { isRecord } from '../../../shared/base/checks'
import type { Clock } from '../../base/clock'
import { CodedError } from '../../base/errors'
import type { HttpClient } from '../../base/http-client'
import { type Cell, readWorkbook, type Sheet } from '../../base/workbook'
import { type PackedFile, unzip } from '../../base/zip'
import type { ScannedProduct } from '../../market/products/catalog'
import {
  downloadSignedFile,
  ExcelFormatError,
  excelTruncated,
  untilExported,
} from '../../market/products/spreadsheet'
import type { St11Page } from '../center/st11-page'
import { APIS, FILE_DOMAIN, FILE_HOST } from '../hosts'
import { countSt11Statuses } from './catalog'

type Page = Pick<St11Page, 'call' | 'assertOwnSeller'>

const REQUESTS = `${APIS}/product/bruce/selleroffice/v1/product-list/`
const LABEL = '11번가 상품 엑셀'

interface ExcelDeps {
  clock: Pick<Clock, 'sleep'>
  http: Pick<HttpClient, 'download'>
  /** Works in the office for a moment. Between two moments others may. */
  session: <Result>(work: (page: Page) => Promise<Result>) => Promise<Result>
}

/** Has the office write all products of a store into a file, waits for it and reads what is on sale or sold out. */
export async function fetchSt11ProductExcel({ clock, http, session }: ExcelDeps): Promise<ScannedProduct[]> {
  const { expected, known } = await session(async (page) => {
    const { sale, outOfStock } = await countSt11Statuses(page)
    const earlier = readExcelRequests(await page.call(REQUESTS))
    await page.assertOwnSeller()
    await page.call(`${REQUESTS}request-download`, { body: { selStatCd: 'ALL' }, as: 'text' })
    return { expected: sale + outOfStock, known: new Set(earlier.map(({ requestId }) => requestId)) }
  })
  const ask = () => session((page) => addressOfNew(page, known))
  const address = await untilExported(clock, ask, `${LABEL} 만들기 시간 초과 (10분)`)
  // The address is good for a minute.
  const hosts = [FILE_HOST ?? FILE_DOMAIN]
  const rows = await parseSt11ProductExcel(await downloadSignedFile(http, address, LABEL, hosts))
  if (excelTruncated(rows.length, expected)) {
    throw new ExcelFormatError(
      `${LABEL}의 상품이 상품 수보다 적습니다(파일 ${rows.length}개 · 센터 ${expected}개) — 잘린 파일일 수 있습니다.`,
    )
  }
  return rows
}

/** Undefined while the file that we have asked for is not ready. */
async function addressOfNew(page: Page, known: ReadonlySet<string>): Promise<string | undefined> {
  const requests = readExcelRequests(await page.call(REQUESTS))
  // The newest come first, and somebody may have asked for others since.
  const request = requests.findLast(({ requestId }) => !known.has(requestId))
  if (request === undefined) return undefined
  const { requestId, status, downloadable } = request
  const verdict = status.toUpperCase()
  if (verdict === 'COMPLETE' && downloadable) {
    await page.assertOwnSeller()
    const url = `${REQUESTS}${encodeURIComponent(requestId)}/download-url`
    return readDownloadUrl(await page.call(url, { as: 'text' }))
  }
  if (verdict === 'COMPLETE' || verdict === 'RUNNING') return undefined
  const failed = verdict.includes('FAIL')
  const message = `${LABEL} 만들기 상태가 ${failed ? '실패입니다' : '예상과 다릅니다'}(${status.slice(0, 30)})`
  throw new CodedError('ST11_EXCEL_STATUS', message, { cls: failed ? 'upstream' : 'drift' })
}

interface ExcelRequest {
  requestId: string
  status: string
  downloadable: boolean
}

const changed = (message: string) => new CodedError('ST11_EXCEL_CHANGED', message, { cls: 'drift' })

/** The newest comes first. */
export function readExcelRequests(answer: unknown): ExcelRequest[] {
  if (!Array.isArray(answer)) {
    const type = answer === null ? 'null' : typeof answer
    throw changed(`${LABEL} 목록 응답 형식이 바뀌었습니다(배열 아님: ${type})`)
  }
  return answer.map((entry: unknown) => {
    const { requestId, status, downloadable }: Record<string, unknown> = isRecord(entry) ? entry : {}
    if (typeof requestId !== 'string' || requestId === '' || typeof status !== 'string') {
      throw changed(`${LABEL} 목록 항목 형식이 바뀌었습니다(requestId·status)`)
    }
    return { requestId, status, downloadable: downloadable === true }
  })
}

/** The address is its own permission, so no message may show it. */
export function readDownloadUrl(answer: string): string {
  const text = unquoted(answer.trim())
  if (!URL.canParse(text)) throw changed(`${LABEL} 파일 주소 응답 형식이 바뀌었습니다(주소 아님)`)
  const { protocol, hostname, href } = new URL(text)
  if (protocol !== 'https:') throw changed(`${LABEL} 파일 주소가 https가 아닙니다.`)
  const isExpected = FILE_HOST === undefined ? hostname.endsWith(`.${FILE_DOMAIN}`) : hostname === FILE_HOST
  if (!isExpected) throw changed(`${LABEL} 파일 주소의 호스트가 예상과 다릅니다(${hostname}).`)
  return href
}

function unquoted(text: string): string {
  if (!text.startsWith('"')) return text
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'string' ? value.trim() : ''
  } catch {
    return ''
  }
}

/** Reads the archive, which holds a workbook for each part of a large store. */
export async function parseSt11ProductExcel(bytes: Uint8Array): Promise<ScannedProduct[]> {
  const files = await unzip(bytes).catch(() => {
    throw new ExcelFormatError(`${LABEL} 압축 파일을 열지 못했습니다(zip 아님).`)
  })
  const names = [...files.keys()].filter((name) => /\.xlsx$/i.test(name) && !name.startsWith('__MACOSX/'))
  if (names.length === 0) throw new ExcelFormatError(`${LABEL} 압축 파일에 xlsx 파일이 없습니다.`)
  const products = new Map<string, ScannedProduct>()
  for (const name of names.toSorted()) {
    // One after another needs less memory.
    for (const product of productsIn(await sheetOf(files.get(name)))) products.set(product.id, product)
  }
  return [...products.values()]
}

async function sheetOf(file: PackedFile | undefined): Promise<Sheet> {
  const sheets = await (async () => readWorkbook((await file?.bytes()) ?? new Uint8Array()))().catch(() => {
    throw new ExcelFormatError(`${LABEL}을 읽지 못했습니다(xlsx 아님).`)
  })
  const sheet = sheets.find(({ name }) => name === 'List') ?? sheets[0]
  if (sheet === undefined) throw new ExcelFormatError(`${LABEL}에 시트가 없습니다.`)
  return sheet
}

const COLUMNS = ['상품번호', '판매자상품코드', '상품명', '판매상태'] as const
/** The file holds all products; only these count. */
const LIVING = ['판매중', '품절']

function productsIn({ rows: [head = [], ...rows] }: Sheet): ScannedProduct[] {
  const names = head.map(textIn)
  const missing = COLUMNS.filter((column) => !names.includes(column))
  if (missing.length > 0) {
    const headers = names
      .filter(Boolean)
      .slice(0, 40)
      .map((name) => name.slice(0, 30))
    const found = headers.join(' | ') || '없음'
    const message = `${LABEL}에서 열을 찾지 못했습니다(없는 열: ${missing.join(' · ')} / 머리글: ${found})`
    throw new ExcelFormatError(message, headers)
  }
  return rows.flatMap((row) => {
    const [id = '', code = '', name = '', status = ''] = COLUMNS.map((column) =>
      textIn(row[names.indexOf(column)]),
    )
    if (!LIVING.includes(status) || !/^\d+$/.test(id)) return []
    return [{ id, channelNos: [id], ...(name !== '' && { name }), code }]
  })
}

/** Numbers of products are cells of either kind. */
const textIn = (cell: Cell = ''): string => (Number.isNaN(cell) ? '' : String(cell).trim())
