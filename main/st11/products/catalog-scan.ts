import { ON_SALE, SOLD_OUT } from '../../../shared/st11/products/detail'
import type { Clock } from '../../base/clock'
import type { HttpClient } from '../../base/http-client'
import type { CatalogScan, ScannedProduct } from '../../market/products/catalog'
import { ListNotDueError, SpreadsheetReads, withKnownCodes } from '../../market/products/spreadsheet'
import type { St11Center } from '../center/st11-center'
import type { St11Page } from '../center/st11-page'
import { listAllOf } from './catalog'
import { fetchSt11ProductExcel } from './product-export'

interface ScanDeps {
  clock: Pick<Clock, 'now' | 'sleep'>
  http: Pick<HttpClient, 'download'>
  center: Pick<St11Center, 'work'>
}

/** Reads all products of an 11번가 store: from the office's export, or from its list where that is due. */
export function st11Scan({ clock, http, center }: ScanDeps): CatalogScan {
  const spreadsheets = new SpreadsheetReads({
    clock,
    market: 'st11',
    expected: '상품번호·판매자상품코드·상품명·판매상태 열이 있는 머리글 행',
  })
  return async (storeId, context) => {
    const work =
      (label: string) =>
      <Result>(task: (page: St11Page) => Promise<Result>) =>
        center.work(storeId, { label, priority: 'product' }, task)
    const exported = await spreadsheets.tryExcel(storeId, async () => {
      const products = await fetchSt11ProductExcel({ clock, http, session: work('상품 엑셀 목록') })
      return withKnownCodes(products, context.known)
    })
    if (exported !== undefined) return exported
    if (!context.listFallback) throw new ListNotDueError()
    return work('상품 목록 확인')(listedProducts)
  }
}

async function listedProducts(page: Pick<St11Page, 'call' | 'assertOwnSeller'>): Promise<ScannedProduct[]> {
  const found = new Map<string, ScannedProduct>()
  for (const status of [ON_SALE, SOLD_OUT]) {
    const { rows, complete } = await listAllOf(page, status)
    // What is not on the list is taken for deleted.
    if (!complete) throw new Error('11번가 상품이 10,000개를 넘어 목록을 끝까지 읽지 못했습니다')
    for (const { prdNo, prdNm: name, sellerPrdCd: code } of rows) {
      const id = String(prdNo)
      found.set(id, { id, channelNos: [id], name, code })
    }
  }
  await page.assertOwnSeller()
  return [...found.values()]
}
