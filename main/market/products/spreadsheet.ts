import { HOUR, MINUTE, SECOND } from '../../../shared/base/time'
import { type MarketplaceType, marketplaces } from '../../../shared/market/marketplace'
import { productIdFromSellerCode } from '../../../shared/products/seller-code'
import type { Clock } from '../../base/clock'
import { CodedError, messageOf } from '../../base/errors'
import type { HttpClient } from '../../base/http-client'
import { classifyError } from '../../diagnostics/classify'
import { diag } from '../../diagnostics/diag'
import { isPutOff } from '../center/put-off'
import type { ScannedProduct } from './catalog'

/*
 * The centers export all products of a store as one file. That takes a few requests instead of dozens of pages, so the
 * catalog is read from there. Each marketplace has its own way to ask for the file; what they share stands here.
 */

export const EXCEL_MAX_WAIT_MS = 10 * MINUTE
export const EXCEL_MAX_FILE_BYTES = 200 * 1024 * 1024
const EXCEL_RETRY_MS = 6 * HOUR
const DOWNLOAD_MS = 120 * SECOND
const MOST_REDIRECTS = 5

/** How long to wait before the nth question whether the file is ready, counted from 1. */
export const excelPollDelay = (poll: number): number => Math.min(5 * SECOND * poll, 30 * SECOND)

/** Asks until the file is ready, which `ask` says with an answer. `tooLong` is the message when it takes too long. */
export async function untilExported<Answer>(
  clock: Pick<Clock, 'sleep'>,
  ask: () => Promise<Answer | undefined>,
  tooLong: string,
): Promise<Answer> {
  let waited = 0
  for (let poll = 1; waited < EXCEL_MAX_WAIT_MS; poll++) {
    const wait = excelPollDelay(poll)
    await clock.sleep(wait)
    waited += wait
    const answer = await ask()
    if (answer !== undefined) return answer
  }
  throw new CodedError('EXCEL_TIMEOUT', tooLong, { cls: 'upstream' })
}

/**
 * Whether rows are missing from the file. Some may: products are registered and deleted while the center writes it.
 * `expected` is the number that the center itself gives.
 */
export const excelTruncated = (rows: number, expected: number): boolean =>
  rows < expected - Math.max(5, Math.ceil(expected / 100))

/** The file is not what we know. `headers` are the names of its columns, for the log. */
export class ExcelFormatError extends CodedError {
  constructor(
    message: string,
    readonly headers: readonly string[] = [],
  ) {
    super('EXCEL_FORMAT', message, { cls: 'drift' })
  }
}

/**
 * Returns the products of a file, unless it has most of those that we know without our codes: they would count as gone,
 * and whatever the supplier tells of them would find no product.
 */
export function withKnownCodes(
  products: ScannedProduct[],
  known: ReadonlyMap<string, string>,
): ScannedProduct[] {
  const listed = products.filter(({ id }) => known.has(id))
  const changed = listed.filter(({ code }) => productIdFromSellerCode(code) === undefined).length
  if (changed === 0 || changed < listed.length / 2) return products
  throw new ExcelFormatError(
    `판매자상품코드가 예상과 다릅니다(알고 있는 상품 ${listed.length}개 중 ${changed}개).`,
  )
}

/** The file could not be had, and reading the whole list is not due yet. */
export class ListNotDueError extends CodedError {
  constructor() {
    const message =
      '상품 엑셀을 받지 못해 이번 점검은 건너뜁니다(요청이 많은 목록 전체 읽기는 7일에 한 번만 합니다). 예전 목록을 그대로 씁니다.'
    super('EXCEL_LIST_NOT_DUE', message, { cls: 'upstream' })
  }
}

interface SpreadsheetOptions {
  clock: Pick<Clock, 'now'>
  market: MarketplaceType
  /** What the file must hold, for the log. */
  expected: string
  /** What is done when there is no file, for the log. */
  instead?: string
}

/** Reads one marketplace's files, and leaves a store alone for some hours after its file has failed. */
export class SpreadsheetReads {
  readonly #failedAt = new Map<string, number>()

  constructor(private readonly options: SpreadsheetOptions) {}

  /**
   * Returns undefined when there is no file now: the list must be read instead, where that is due. Rejects only when the
   * account is not logged in, or when the marketplace can't be asked now.
   */
  async tryExcel<Rows>(storeId: string, read: () => Promise<Rows>): Promise<Rows | undefined> {
    const { clock } = this.options
    const failedAt = this.#failedAt.get(storeId)
    if (failedAt !== undefined && clock.now() - failedAt < EXCEL_RETRY_MS) return undefined
    try {
      const rows = await read()
      this.#failedAt.delete(storeId)
      return rows
    } catch (error) {
      // This ends with a login, or soon. It says nothing about the file, and the list can't be read now either.
      if (classifyError(error) === 'auth' || isPutOff(error)) throw error
      this.#failedAt.set(storeId, clock.now())
      this.#log(storeId, error)
      return undefined
    }
  }

  #log(storeId: string, error: unknown) {
    const { market, expected, instead = '목록 읽기로' } = this.options
    const { area, shortName } = marketplaces[market]
    const format = error instanceof ExcelFormatError
    diag.log({
      level: 'warn',
      area,
      operation: 'product-excel',
      code: `${area.toUpperCase()}_EXCEL_${format ? 'FORMAT' : 'FAILED'}`,
      message: `${shortName} 상품 엑셀로 목록을 만들지 못해 이번에는 ${instead} 대신합니다: ${messageOf(error)}`,
      cls: classifyError(error),
      storeId,
      ...(format && { expected, shape: error.headers.join(' | ') }),
    })
  }
}

/**
 * Downloads a file whose address is its own permission, so no cookies go along. `label` names the file in messages, which
 * never show the address. `hosts`: the file must lie there or on one of their subdomains.
 */
export async function downloadSignedFile(
  http: Pick<HttpClient, 'download'>,
  address: string,
  label: string,
  hosts?: readonly string[],
): Promise<Uint8Array> {
  const refuse = (message: string, status?: number) =>
    new CodedError('EXCEL_DOWNLOAD', message, {
      cls: status === 429 || Number(status) >= 500 ? 'upstream' : 'drift',
    })
  const checked = (text: string, base?: URL): URL => {
    if (!URL.canParse(text, base)) throw refuse(`${label} 파일 주소가 올바르지 않습니다.`)
    const url = new URL(text, base)
    if (url.protocol !== 'https:') throw refuse(`${label} 파일 주소가 https가 아닙니다.`)
    const known = hosts?.some((host) => url.hostname === host || url.hostname.endsWith(`.${host}`))
    if (known === false) throw refuse(`${label} 파일 주소의 호스트가 예상과 다릅니다(${url.hostname}).`)
    return url
  }
  let url = checked(address)
  for (let redirects = 0; ; redirects++) {
    const answer = await http
      .download(url.href, { timeoutMs: DOWNLOAD_MS, maxBytes: EXCEL_MAX_FILE_BYTES })
      .catch((error: unknown) => {
        const tooLarge = error instanceof CodedError && error.code === 'ANSWER_TOO_LARGE'
        throw tooLarge
          ? new CodedError('EXCEL_TOO_LARGE', `${label} 파일이 너무 큽니다.`, { cls: 'unknown' })
          : error
      })
    const { status, headers, bytes } = answer
    if (status >= 200 && status < 300) return bytes
    const { location } = headers
    if (status < 300 || status >= 400 || location === undefined || redirects === MOST_REDIRECTS) {
      throw refuse(`${label} 파일을 받지 못했습니다(HTTP ${status}, ${url.host})`, status)
    }
    url = checked(location, url)
  }
}
