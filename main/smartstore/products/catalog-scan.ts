import text from '../../../in-page/center-products?text'
import {
  PRODUCT_STATUS_LABELS,
  PRODUCT_STATUSES,
  type ProductStatus,
} from '../../../shared/products/center/product-status'
import type { Clock } from '../../base/clock'
import { pageScript } from '../../base/page-script'
import type { CatalogScan, ScannedProduct } from '../../market/products/catalog'
import { ListNotDueError, SpreadsheetReads, withKnownCodes } from '../../market/products/spreadsheet'
import type { CenterWorkContext, WithCenterSession } from '../center/center-session'
import { exportedProducts } from './product-export'

const products = pageScript<typeof import('../../../in-page/center-products')>(text)

const PAGE_SIZE = 500
/** Deeper than this row the center does not list products. */
const LIST_LIMIT = 10_000
/** How often a status is read whose products become fewer meanwhile. */
const MOST_READINGS = 3

interface ScanOptions {
  clock: Pick<Clock, 'now'>
  withCenterSession: WithCenterSession
  /** How often the center is asked whether its export is ready. */
  pollMs?: number
}

/** Reads all products of a SmartStore store: from the center's export, or from its list where that is due. */
export function smartstoreScan({ clock, withCenterSession, pollMs }: ScanOptions): CatalogScan {
  const spreadsheets = new SpreadsheetReads({
    clock,
    market: 'naver',
    expected: '상품번호(스마트스토어)·판매자상품코드·상품명 열이 있는 머리글 행',
  })
  return (storeId, context) =>
    withCenterSession(storeId, async (center) => {
      const read = async () =>
        withKnownCodes(await center.run((page) => exportedProducts(page, pollMs)), context.known)
      const exported = await spreadsheets.tryExcel(storeId, read)
      if (exported !== undefined) return exported
      if (!context.listFallback) throw new ListNotDueError()
      return listedProducts(center)
    })
}

async function listedProducts(center: CenterWorkContext): Promise<ScannedProduct[]> {
  const found = new Map<string, ScannedProduct>()
  for (const status of PRODUCT_STATUSES) {
    for (const [id, product] of await productsIn(status, center)) found.set(id, product)
  }
  return [...found.values()]
}

/**
 * When a product leaves the list between two pages, another one slips from the next page to the last and is never seen.
 * The status is then read again.
 */
async function productsIn(status: ProductStatus, center: CenterWorkContext) {
  let reading = await readStatus(status, center)
  for (let count = 1; reading.shrunk && count < MOST_READINGS; count++) {
    reading = await readStatus(status, center)
  }
  const { found, shrunk, read, total } = reading
  if (shrunk || read < total) {
    const label = PRODUCT_STATUS_LABELS[status]
    throw new Error(`${label} 상품 목록을 끝까지 읽지 못했습니다(${read}/${total})`)
  }
  return found
}

async function readStatus(status: ProductStatus, { accountId, run }: CenterWorkContext) {
  const found = new Map<string, ScannedProduct>()
  let read = 0
  let first: number | undefined
  for (let number = 0; ; number++) {
    const search = { productStatusTypes: [status], page: number, size: PAGE_SIZE }
    const { total, rows } = await run(async (page) => {
      const answer = await page.centerCall(products.call('searchProducts', search))
      // Another store may have no products of this status at all.
      await page.assertOwnStore()
      return answer
    })
    if (total > LIST_LIMIT) {
      const label = PRODUCT_STATUS_LABELS[status]
      throw new Error(
        `${label} 상품이 ${total}개로 센터 목록 조회 한도(${LIST_LIMIT}개)를 넘어 목록을 만들지 않았습니다`,
      )
    }
    if (rows.some((row) => row.accountId !== accountId))
      throw new Error('다른 스토어의 상품이 조회되었습니다.')
    for (const { id, channelNos, name, sellerManagementCode: code } of rows) {
      found.set(id, { id: channelNos[0] ?? id, channelNos, name, ...(code !== undefined && { code }) })
    }
    read += rows.length
    first ??= total
    if (total < first) return { found, shrunk: true, read, total: first }
    if (rows.length === 0 || read >= total) return { found, shrunk: false, read, total }
  }
}
