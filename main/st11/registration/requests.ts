import { isRecord, recordOf } from '../../../shared/base/checks'
import { MINUTE } from '../../../shared/base/time'
import { textOf } from '../../../shared/orders/reading/values'
import { ST11_NOTICE_TYPE } from '../../../shared/st11/products/bulk-row'
import { CodedError } from '../../base/errors'
import type { St11Page } from '../center/st11-page'
import { APIS, OFFICE } from '../hosts'
import { St11RequestError } from '../session-response'

/* What a registration asks the seller office. */

type Page = Pick<St11Page, 'call'>

const SELLER_OFFICE = `${APIS}/product/bruce/selleroffice/v1`

const recordsIn = (answer: unknown) => (Array.isArray(answer) ? answer.filter(isRecord) : [])

/** The name that the seller has in the shop. */
export async function sellerNickname(page: Page): Promise<string> {
  const names = recordsIn(recordOf(await page.call(`${SELLER_OFFICE}/seller`)).storeNicknames)
  const { nickname } = names.find(({ representative }) => representative === true) ?? names[0] ?? {}
  const name = textOf(nickname).trim()
  if (name) return name
  throw new CodedError('ST11_NICKNAME', '11번가 판매자 대표 닉네임(nickname)을 확인하지 못했습니다.')
}

/** The category that the office proposes for a product of this name. */
export async function recommendedCategory(page: Page, productName: string): Promise<number | undefined> {
  const query = new URLSearchParams({ productName })
  const url = `${SELLER_OFFICE}/category/search/recommend-by-product-name?${query}`
  const leaf = recordsIn(await page.call(url)).find(({ leafYn }) => leafYn === 'Y')
  return categoryIn(leaf?.displayCategoryNumber)
}

/** The number of a category; undefined for anything else. */
export function categoryIn(value: unknown): number | undefined {
  const number = Number(textOf(value) || Number.NaN)
  return Number.isFinite(number) && number !== 0 ? number : undefined
}

export interface CategoryFacts {
  /** Why the seller may not register products there. */
  refusal?: string
  /** Names are judged by it. */
  middleCategory: string
}

export async function categoryFacts(page: Page, id: number): Promise<CategoryFacts> {
  const category = `${SELLER_OFFICE}/category`
  // The supplier may name a category that 11번가 has given up. That must not look like a change of the office.
  const detail = recordOf(await page.call(`${category}/${id}/detail`).catch(undefinedWhenGone))
  const middleCategory = textOf(detail.displayCategory2No)
  if (detail.leaf !== true) return { refusal: '리프 카테고리가 아닙니다', middleCategory }
  const [authority, constraints] = (
    await Promise.all([page.call(`${category}/authority/${id}`), page.call(`${category}/${id}/constraints`)])
  ).map(recordOf)
  const refusalOf = () => {
    if (authority?.categoryAuthorized !== true) {
      const { restrictionReasons: reasons } = authority ?? {}
      return (Array.isArray(reasons) && reasons.map(textOf).join(', ')) || '카테고리 등록 권한이 없습니다'
    }
    return constraints?.adultCertificationRequired ? '성인인증 카테고리는 등록하지 않습니다' : undefined
  }
  return { refusal: refusalOf(), middleCategory }
}

function undefinedWhenGone(error: unknown): undefined {
  if (!(error instanceof St11RequestError && error.status === 404)) throw error
}

/** Why the office does not take this name. */
export async function nameRefusal(
  page: Page,
  name: string,
  middleCategory: string,
): Promise<string | undefined> {
  const query = new URLSearchParams({ prdNm: name, mCtgr: middleCategory })
  const url = `${APIS}/product/hulk/v2/productCleansing/prdNm?&${query}`
  const { result, words } = recordOf(await page.call(url, { method: 'POST' }))
  if (result === '01') return undefined
  const found = Array.isArray(words) ? words.map(textOf).join(', ') : textOf(words)
  return `상품명 클린체크 제외 (${found || `코드: ${textOf(result)}`})`
}

/** What the notice of a product in this category must tell. */
export async function notificationItems(
  page: Page,
  categoryId: number,
): Promise<{ attributeValueCode: string }[]> {
  const query = `displayCategoryNo=${categoryId}&notificationTypeNo=${ST11_NOTICE_TYPE}`
  const items = recordsIn(await page.call(`${SELLER_OFFICE}/notifications?${query}`))
  // Without them the office would refuse the product.
  if (items.length === 0) throw new CodedError('ST11_NOTICE', '상품정보제공고시 항목을 받지 못했습니다')
  return items.map((item) => ({ attributeValueCode: textOf(item.attributeValueCode) }))
}

const UPLOAD = `${OFFICE}/product/UnitProductRegAjaxAction.tmall?method=uploadBulkProduct`

/** Registers the products of a workbook. After an unclear answer they may be there, or come minutes later. */
export const uploadWorkbook = (page: Page, workbook: Uint8Array): Promise<unknown> =>
  page.call(UPLOAD, {
    file: {
      field: 'excelFile',
      name: 'products.xls',
      type: 'application/vnd.ms-excel',
      base64: Buffer.from(workbook).toString('base64'),
    },
    timeoutMs: 5 * MINUTE,
  })
