import text from '../../../in-page/product-export?text'
import type { ExportOutcome } from '../../../in-page/product-export'
import { MINUTE, SECOND } from '../../../shared/base/time'
import {
  PRODUCT_STATUSES_PATH,
  parseProductStatusCounts,
} from '../../../shared/products/keeping/parse-counts'
import { assertNever } from '../../base/assert-never'
import { CodedError } from '../../base/errors'
import { pageScript } from '../../base/page-script'
import type { ScannedProduct } from '../../market/products/catalog'
import {
  EXCEL_MAX_FILE_BYTES,
  EXCEL_MAX_WAIT_MS,
  ExcelFormatError,
  excelTruncated,
} from '../../market/products/spreadsheet'
import type { CenterPage } from '../center/center-page'

const productExport = pageScript<typeof import('../../../in-page/product-export')>(text)

/** Products that the page hands over at once: more would keep this process busy for too long. */
const SLICE = 2000

/**
 * Reads all products of the store from the center's export. It needs the store's account for some minutes, because the
 * center gives up when it is not asked all the time.
 */
export async function exportedProducts(
  page: Pick<CenterPage, 'centerCall' | 'assertOwnStore' | 'request' | 'page'>,
  pollMs = SECOND,
): Promise<ScannedProduct[]> {
  const counted = parseProductStatusCounts(await page.request(PRODUCT_STATUSES_PATH))
  if (!counted.ok) {
    throw drift(`스마트스토어 상품 상태별 수 응답을 읽지 못했습니다: ${counted.detail}`)
  }
  const expected = counted.counts.total
  const limits = { pollMs, maxMs: EXCEL_MAX_WAIT_MS, maxBytes: EXCEL_MAX_FILE_BYTES }
  const outcome = await page.centerCall(productExport.call('exportProducts', limits), {
    limitMs: EXCEL_MAX_WAIT_MS + 3 * MINUTE,
  })
  if (outcome.state !== 'complete') throw failureOf(outcome)
  await page.assertOwnStore()
  if (excelTruncated(outcome.products, expected)) {
    throw new ExcelFormatError(
      `스마트스토어 상품 엑셀의 상품이 상품 수보다 적습니다(파일 ${outcome.products}개 · 센터 ${expected}개) — 잘린 파일일 수 있습니다.`,
    )
  }
  const products: ScannedProduct[] = []
  while (products.length < outcome.products) {
    // This sends no request, so it need not wait for the marketplace's pace.
    const part = await page.page.run(productExport.call('takeProducts', SLICE))
    if (part.length === 0) throw new Error('센터 페이지가 읽은 상품 목록을 잃었습니다.')
    for (const { channelNo, ...known } of part) {
      products.push({ id: channelNo, channelNos: [channelNo], ...known })
    }
  }
  return products
}

const drift = (message: string) => new CodedError('EXCEL_FAILED', message, { cls: 'drift' })

function failureOf(outcome: Exclude<ExportOutcome, { state: 'complete' }>): Error {
  switch (outcome.state) {
    case 'format':
      return new ExcelFormatError(outcome.message, outcome.headers)
    case 'no-token': {
      const keys = outcome.keys.join(', ') || '없음'
      return drift(`스마트스토어 상품 엑셀 만들기 응답에 token이 없습니다(응답 항목: ${keys}).`)
    }
    case 'timeout': {
      const message = `스마트스토어 상품 엑셀 만들기 시간 초과 (${EXCEL_MAX_WAIT_MS / MINUTE}분) — ${detailOf(outcome)}`
      return new CodedError('EXCEL_TIMEOUT', message, { cls: 'upstream' })
    }
    case 'stopped': {
      const { type } = outcome.last
      if (typeof type === 'string' && /FAIL|ERROR|CANCEL/i.test(type)) {
        const message = `스마트스토어가 상품 엑셀 파일을 만들지 못했습니다(${type.slice(0, 30)}) — ${detailOf(outcome)}`
        return new CodedError('EXCEL_FAILED', message, { cls: 'upstream' })
      }
      return drift(`스마트스토어 상품 엑셀 상태 응답 형식이 바뀌었습니다 — ${detailOf(outcome)}`)
    }
    default:
      return assertNever(outcome)
  }
}

const detailOf = ({ last, polls, ms }: Extract<ExportOutcome, { polls: number }>) =>
  `마지막 상태 응답 ${JSON.stringify(last).slice(0, 300)} · 상태 조회 ${polls}회 · ${Math.round(ms / SECOND)}초`
