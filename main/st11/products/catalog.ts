import { isRecord, recordOf } from '../../../shared/base/checks'
import { batches } from '../../../shared/base/lists'
import type { ProductStatusCounts } from '../../../shared/products/keeping/counts'
import { textOf } from '../../../shared/orders/reading/values'
import { ON_SALE, SOLD_OUT, type St11ProductDetail } from '../../../shared/st11/products/detail'
import { CodedError } from '../../base/errors'
import type { St11Page } from '../center/st11-page'
import { APIS, OFFICE } from '../hosts'
import { parseLegacyJson, productListUrl } from '../product-list-query'
import { st11BodyHint, St11RequestError } from '../session-response'

type Page = Pick<St11Page, 'call'>

/** A row of the office's product list. */
export interface St11ListedProduct {
  prdNo: number
  /** 103 on sale, 104 sold out, 105 stopped, 106 ended, 108 forbidden, 109 refused. */
  selStatCd: string
  stckQty: number
  /** What the buyer pays, in won. */
  selPrc: number
  optYn: string
  prdNm?: string
  sellerPrdCd?: string
  /** In Korean time. */
  createDt?: string
}

interface St11ListPage {
  rows: St11ListedProduct[]
  /** Another page follows. */
  more: boolean
}

const LIST_PAGE = 500
/** The office lists no more of one status. */
const MOST_PAGES = 20
const LOOKUP_BATCH = 50
const CHANGE_BATCH = 100

/** One page of the products of a status. Pages count from 0. */
export const listSt11SellingProducts = (page: Page, index = 0, status = ON_SALE): Promise<St11ListPage> =>
  fetchProductList(page, { start: index * LIST_PAGE, limit: LIST_PAGE, chkSelStatCds: status })

export const listsSt11Products = async (page: Page): Promise<boolean> =>
  (await fetchProductList(page, { limit: LOOKUP_BATCH })).rows.length > 0

/** All products of a status, as far as the office lists them. `complete` is false when there are more. */
export async function listAllOf(
  page: Page,
  status: string,
): Promise<{ rows: St11ListedProduct[]; complete: boolean }> {
  const all: St11ListedProduct[] = []
  for (let index = 0; index < MOST_PAGES; index++) {
    const { rows, more } = await listSt11SellingProducts(page, index, status)
    all.push(...rows)
    if (!more) return { rows: all, complete: true }
  }
  return { rows: all, complete: false }
}

/** How many products can be bought or are sold out. */
export async function countSt11Selling(page: Page): Promise<number> {
  const onSale = await listAllOf(page, ON_SALE)
  const soldOut = await listAllOf(page, SOLD_OUT)
  return onSale.rows.length + soldOut.rows.length
}

/** Finds products by their numbers, whatever their status. */
export async function findSt11ByPrdNos(
  page: Page,
  productNos: readonly (string | number)[],
): Promise<St11ListedProduct[]> {
  const wanted = new Set(productNos.map(String))
  const found: St11ListedProduct[] = []
  for (const batch of batches(productNos, LOOKUP_BATCH)) {
    const search = { limit: LOOKUP_BATCH, prdNo: batch.join('\n') }
    const { rows, more } = await fetchProductList(page, search)
    const matches = rows.filter(({ prdNo }) => wanted.has(String(prdNo)))
    // All of them fit on one page. When another one follows, the office lists all products, and the missing ones may be
    // anywhere among them.
    if (more && matches.length < batch.length) throw searchIgnored('상품번호')
    found.push(...matches)
  }
  return found
}

/** Finds products by the seller's codes, whatever their status. Several products may have the same code. */
export async function findSt11ByCodes(
  page: Page,
  codes: readonly string[],
): Promise<Map<string, St11ListedProduct[]>> {
  const wanted = new Set(codes)
  const found = new Map<string, St11ListedProduct[]>()
  for (const batch of batches(codes, LOOKUP_BATCH)) {
    const search = { limit: LOOKUP_BATCH, prdNo: batch.join('\n'), searchType: 'SELLERPRDCD' }
    for (let start = 0; ; start += LOOKUP_BATCH) {
      const { rows, more } = await fetchProductList(page, { ...search, start })
      const matches = rows.filter(({ sellerPrdCd = '' }) => wanted.has(sellerPrdCd))
      for (const row of matches) {
        const { sellerPrdCd = '' } = row
        found.set(sellerPrdCd, [...(found.get(sellerPrdCd) ?? []), row])
      }
      if (!more || rows.length < LOOKUP_BATCH) break
      // At times the office ignores the search and lists all products. Those looked for may be anywhere among them, so
      // this is no proof that they are missing.
      if (matches.length < rows.length / 2) throw searchIgnored('판매자 상품코드')
    }
  }
  return found
}

const searchIgnored = (by: string) =>
  new CodedError('ST11_SEARCH_IGNORED', `11번가가 ${by}로 상품을 찾아 주지 않았습니다.`, { cls: 'upstream' })

async function fetchProductList(
  page: Page,
  search: NonNullable<Parameters<typeof productListUrl>[0]>,
): Promise<St11ListPage> {
  const answer = parseLegacyJson(await page.call(productListUrl(search), { as: 'text' }))
  const { DATA_LIST: list, TOTAL_COUNT: total } = recordOf(answer)
  if (!Array.isArray(list)) {
    const message = '11번가 상품 목록 응답을 읽지 못했습니다.'
    throw new CodedError('ST11_PRODUCT_LIST', message, { cls: 'drift' })
  }
  // The total is no number of products. It is more than the rows so far when another page follows.
  const seen = Number(search.start ?? 0) + list.length
  return { rows: list.map(listedProduct), more: list.length > 0 && Number(total ?? 0) > seen }
}

function listedProduct(raw: unknown): St11ListedProduct {
  const { prdNo, selStatCd, stckQty, selPrc, optYn, prdNm, sellerPrdCd, createDt } = recordOf(raw)
  return {
    prdNo: Number(prdNo),
    selStatCd: textOf(selStatCd),
    stckQty: Number(stckQty ?? 0),
    selPrc: Number(selPrc ?? 0),
    optYn: textOf(optYn) || 'N',
    ...(typeof prdNm === 'string' && { prdNm }),
    ...(typeof sellerPrdCd === 'string' && { sellerPrdCd }),
    ...(typeof createDt === 'string' && { createDt }),
  }
}

const PRODUCT_ACTION = `${OFFICE}/product/SellProductAction.tmall`
const ST11_PRODUCT_SUMMARY_URL = `${PRODUCT_ACTION}?method=getSellProductList`

/** The numbers at the head of the office's product screen. They may differ a little from the list. */
export const countSt11Statuses = async (page: Page): Promise<ProductStatusCounts> =>
  parseSt11ProductSummary(await page.call(ST11_PRODUCT_SUMMARY_URL, { as: 'text' }))

export function parseSt11ProductSummary(html: string): ProductStatusCounts {
  const total = summaryFigure(html, 'ALL')
  const sale = summaryFigure(html, 'LIVE')
  const outOfStock = summaryFigure(html, 'SOLDOUT')
  const suspension = summaryFigure(html, 'CLOSE')
  // A missing number is never 0.
  if (total === undefined || sale === undefined || outOfStock === undefined || suspension === undefined) {
    const hint = st11BodyHint(html)
    const clue = hint && ` · 본문: "${hint}"`
    const message = `11번가 상품 요약(전체·판매중·품절·판매중지)을 읽지 못했습니다${clue}`
    throw new CodedError('ST11_PRODUCT_SUMMARY', message, { cls: 'drift' })
  }
  return { total, sale, outOfStock, suspension }
}

/** The number stands in a link that searches for the products of this key. */
function summaryFigure(html: string, key: string): number | undefined {
  for (const link of html.matchAll(new RegExp(`searchSumData\\(\\s*(['"])${key}\\1\\s*\\)`, 'g'))) {
    const after = html.slice(link.index + link[0].length).slice(0, 600)
    const [own = ''] = after.split('searchSumData(')
    const [, figure] = /<em\b[^>]*>\s*(\d{1,3}(?:,\d{3})+|\d+)\s*<\/em>/i.exec(own) ?? []
    if (figure !== undefined) return Number(figure.replaceAll(',', ''))
  }
  return undefined
}

const detailUrl = (productNo: string | number, action: string) =>
  `${APIS}/product/hulk/v2/product/${encodeURIComponent(productNo)}/${action}`

export async function getSt11Detail(page: Page, productNo: string | number): Promise<St11ProductDetail> {
  const answer = recordOf(await page.call(detailUrl(productNo, 'detail')))
  // Some products come in a record of their own.
  const detail = isRecord(answer.data) ? answer.data : answer
  // It is sent back whole, so nothing else may be taken for a product.
  if (typeof detail.productName === 'string') return detail
  throw new CodedError('ST11_PRODUCT_DETAIL', '11번가 상품 정보를 읽지 못했습니다.', { cls: 'drift' })
}

/** Read the product again afterwards, because the answer doesn't tell what was saved. */
export const updateSt11Product = (
  page: Page,
  productNo: string | number,
  body: St11ProductDetail,
): Promise<unknown> => page.call(detailUrl(productNo, 'update?createCd=1201'), { method: 'PUT', body })

/** Rejects when one batch is not confirmed. The batches before it have stopped. */
export async function stopSt11Products(page: Page, productNos: readonly (string | number)[]) {
  for (const batch of batches(productNos, CHANGE_BATCH)) {
    const form = { chkPrdNoCount: batch.length, trgtPrdNos: listed(batch), content: '' }
    const url = `${PRODUCT_ACTION}?method=updateProductSelStat&prdStatCd=SELL_STOP`
    const answer = await page.call(url, { form, as: 'text' })
    // Its script also compares the message with this word, whatever the message is.
    const [, message = ''] = /\bvar\s+msg\s*=\s*"([^"]*)"/.exec(answer) ?? []
    if (message === 'SAVE_OK') continue
    throw notChanged('판매중지', message || undefined)
  }
}

/** Removes products from the office's list for good. They must have been stopped. Rejects like `stopSt11Products`. */
export async function deleteSt11Products(page: Page, productNos: readonly (string | number)[]) {
  for (const batch of batches(productNos, CHANGE_BATCH)) {
    const form = { chkPrdNoList: listed(batch), chkPrdNoCount: batch.length }
    const url = `${OFFICE}/product/SellProductAjaxAction.tmall?method=updateProductHideListJSON&hideYN=Y`
    const answer = recordOf(parseLegacyJson(await page.call(url, { form, as: 'text' })))
    if (answer.success === true) continue
    throw notChanged('삭제', textOf(recordOf(answer.data).responseMsg) || undefined)
  }
}

/** The office refuses in the body of a good answer. Without a word of its own nobody knows what it has done. */
const notChanged = (what: string, reason?: string) =>
  reason === undefined
    ? new CodedError('ST11_UNCONFIRMED', `11번가 상품 ${what} 실패: 센터가 결과를 알리지 않았습니다.`)
    : new St11RequestError(`11번가 상품 ${what} 실패: ${reason}`, { status: 200, cls: 'business' })

/** With a comma after the last one, too. */
const listed = (productNos: readonly (string | number)[]) => productNos.map((number) => `${number},`).join('')
