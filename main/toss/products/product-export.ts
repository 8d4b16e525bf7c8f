import { recordOf } from '../../../shared/base/checks'
import { optionalText } from '../../../shared/orders/reading/values'
import type { Clock } from '../../base/clock'
import { CodedError } from '../../base/errors'
import type { HttpClient } from '../../base/http-client'
import type { ScannedProduct } from '../../market/products/catalog'
import {
  downloadSignedFile,
  ExcelFormatError,
  excelTruncated,
  untilExported,
} from '../../market/products/spreadsheet'
import { parseTossProductExcel } from './catalog-workbook'
import { countTossProducts, type Page } from './product-requests'

const EXPORTS = '/v1/shopping-internal/excel-list-downloads/ITEM/executions'
const LABEL = '토스 상품 엑셀'

interface ExcelDeps {
  clock: Pick<Clock, 'sleep'>
  http: Pick<HttpClient, 'download'>
  /** Works in the center for a moment. Between two moments others may. */
  session: <Result>(work: (page: Page) => Promise<Result>) => Promise<Result>
}

/** Has the center write all products of a store into a file, waits for it, and reads it. */
export async function fetchTossProductExcel({ clock, http, session }: ExcelDeps): Promise<ScannedProduct[]> {
  const { before, execution, first } = await session(async (page) => {
    const count = await countTossProducts(page)
    const created = executionIn(await page.call(EXPORTS, { method: 'POST' }))
    return { before: count, execution: created, first: await exportedFile(page, created) }
  })
  const { executionId } = execution
  if (first === undefined && executionId === undefined) {
    throw new CodedError('TOSS_EXCEL_CHANGED', `${LABEL} 만들기 응답에 executionId가 없습니다.`, {
      cls: 'drift',
    })
  }
  const ask = () =>
    session(async (page) => {
      const path = `${EXPORTS}/${encodeURIComponent(String(executionId))}`
      return exportedFile(page, executionIn(await page.call(path)))
    })
  const file = first ?? (await untilExported(clock, ask, `${LABEL} 만들기 시간 초과 (10분)`))
  const products = await parseTossProductExcel(await downloadSignedFile(http, file.url, LABEL))
  // Products come and go while the center writes.
  const expected = Math.min(before, file.after)
  if (excelTruncated(products.length, expected)) {
    throw new ExcelFormatError(
      `${LABEL}의 상품이 상품 수보다 적습니다(파일 ${products.length}개 · 센터 ${expected}개) — 행 수 상한으로 잘린 파일일 수 있습니다.`,
    )
  }
  return products
}

interface Execution {
  status: string
  executionId?: string
  /** It is its own permission. */
  fileUrl?: string
}

function executionIn(answer: unknown): Execution {
  const { status, executionId, fileUrl } = recordOf(answer)
  if (typeof status !== 'string' || !['REQUESTED', 'COMPLETED', 'FAILED'].includes(status)) {
    const found = typeof status === 'string' ? status : typeof status
    throw new CodedError('TOSS_EXCEL_CHANGED', `${LABEL} 응답 형식이 바뀌었습니다(status ${found})`, {
      cls: 'drift',
    })
  }
  return { status, executionId: optionalText(executionId), fileUrl: optionalText(fileUrl) }
}

/** Undefined while the file is not ready. */
async function exportedFile(page: Page, { status, fileUrl }: Execution) {
  if (status === 'FAILED') {
    throw new CodedError('TOSS_EXCEL_FAILED', '토스가 상품 엑셀 파일을 만들지 못했습니다.', {
      cls: 'upstream',
    })
  }
  if (status !== 'COMPLETED' || fileUrl === undefined) return undefined
  return { url: fileUrl, after: await countTossProducts(page) }
}
