import { recordOf } from '../../../shared/base/checks'
import { batches } from '../../../shared/base/lists'
import { textOf } from '../../../shared/orders/reading/values'
import type { TossOptionTemplate } from '../../../shared/toss/options/option-template'
import {
  type TossListedProduct,
  tossListedProduct,
  type TossProductDetail,
  tossProductDetail,
} from '../../../shared/toss/products/product'
import { CodedError } from '../../base/errors'
import type { TossPage } from '../center/toss-page'
import { TossRequestError } from '../toss-error'
import type { TossUpdateBody } from './update-body'

/* The requests for products. All of them go through here; ids are texts everywhere else. */

export type Page = Pick<TossPage, 'call'>

const LIST = '/v2/shopping-internal/product-items/grouped-by-products'
const PRODUCTS = '/v2/shopping-internal/products'
const CONSTRAINTS = 'shopping-internal/product-constraint-templates'
const GONE = '존재하지 않는 상품'

const CODES_AT_ONCE = 50
const IDS_AT_ONCE = 100

/** The states by which the center's product list can be filtered. A product with options counts in each of theirs. */
type TossItemStatus =
  'SELLING' | 'SOLD_OUT' | 'WAITING_FOR_SALE' | 'INSPECTING' | 'REJECTED' | 'PENALTY' | 'REVISION_REQUIRED'

/** Toss has deleted the product. Its row stays in the list for two or three minutes more. */
const isGoneProduct = (error: unknown): boolean =>
  error instanceof TossRequestError && error.reason.includes(GONE)

interface TossProductListPage {
  items: TossListedProduct[]
  /** Undefined on the last page. */
  nextCursor?: string
  totalCount: unknown
}

async function readList(page: Page, search: Record<string, string>): Promise<TossProductListPage> {
  const { items, paging } = recordOf(await page.call(`${LIST}?${new URLSearchParams(search)}`))
  if (!Array.isArray(items)) {
    throw new CodedError('TOSS_PRODUCT_LIST', '토스 상품 목록 응답을 읽지 못했습니다.', { cls: 'drift' })
  }
  const { nextCursor, totalCount } = recordOf(paging)
  const hasNext = nextCursor !== undefined && nextCursor !== null && nextCursor !== ''
  return {
    items: items.map(tossListedProduct),
    ...(hasNext && { nextCursor: textOf(nextCursor) }),
    totalCount,
  }
}

/** A page of all products. */
export const listProducts = (page: Page, cursor?: string): Promise<TossProductListPage> =>
  readList(page, { size: '50', ...(cursor !== undefined && { nextCursor: cursor }) })

/** The next cursor of each page is a new one, or the list would never end. */
export class Cursors {
  readonly #seen = new Set<string>()

  next({ nextCursor }: Pick<TossProductListPage, 'nextCursor'>): string | undefined {
    if (nextCursor === undefined) return undefined
    if (this.#seen.has(nextCursor)) {
      throw new CodedError('TOSS_PRODUCT_LIST', '토스 상품 다음 페이지가 반복되었습니다.', {
        cls: 'upstream',
      })
    }
    this.#seen.add(nextCursor)
    return nextCursor
  }
}

async function readAll(page: Page, search: Record<string, string>): Promise<TossListedProduct[]> {
  const rows: TossListedProduct[] = []
  const cursors = new Cursors()
  let nextCursor: string | undefined
  do {
    const answer = await readList(page, { ...search, ...(nextCursor !== undefined && { nextCursor }) })
    rows.push(...answer.items)
    nextCursor = cursors.next(answer)
  } while (nextCursor !== undefined)
  return rows
}

/** The rows of these products that are still in the list. */
export async function findByIds(page: Page, ids: readonly string[]): Promise<TossListedProduct[]> {
  const rows = await rowsOf(page, ids)
  const [first] = ids
  // What is not found counts as deleted, so an answer without any is not just believed.
  if (rows.length === 0 && first !== undefined && (await findProduct(page, first)) !== undefined) {
    throw new CodedError('TOSS_PRODUCT_LIST', '토스 상품 목록이 있는 상품을 보여주지 않습니다.', {
      cls: 'upstream',
    })
  }
  return rows
}

async function rowsOf(page: Page, ids: readonly string[]): Promise<TossListedProduct[]> {
  const rows: TossListedProduct[] = []
  for (const batch of batches(ids, IDS_AT_ONCE)) {
    const wanted = new Set(batch)
    const found = await readAll(page, { size: String(IDS_AT_ONCE), productIds: batch.join(',') })
    rows.push(...found.filter(({ productId }) => wanted.has(productId)))
  }
  return rows
}

export type FoundProduct = TossListedProduct & { productManagementCode: string }

/**
 * Finds products by the seller's codes; several may have the same. Whole products are read only where nobody else knows
 * the code: Toss takes long series of them for the work of a robot. `known`: the codes of some products, by their ids.
 */
export async function findByCodes(
  page: Page,
  codes: readonly string[],
  known: ReadonlyMap<string, string> = new Map(),
): Promise<FoundProduct[]> {
  const wanted = new Set(codes)
  const found = new Map<string, FoundProduct>()
  for (const batch of batches(codes, CODES_AT_ONCE)) {
    for (const row of await readAll(page, { size: '50', productManagementCodes: batch.join(',') })) {
      const { productId, productItems, productManagementCode = known.get(productId) } = row
      if (found.has(productId)) continue
      // Those that have just been deleted are still listed, but without their items.
      const isCertain = productManagementCode !== undefined && productItems.length > 0
      const code = isCertain ? productManagementCode : await codeOfProduct(page, productId)
      if (code !== undefined && wanted.has(code))
        found.set(productId, { ...row, productManagementCode: code })
    }
  }
  return [...found.values()]
}

/** Undefined when the product is gone, and empty when it has no code. */
export const codeOfProduct = async (page: Page, id: string): Promise<string | undefined> =>
  (await findProduct(page, id))?.productInfo.productManagementCode

/** How many products the store has, in this state or at all. */
export async function countTossProducts(page: Page, itemStatus?: TossItemStatus): Promise<number> {
  const { totalCount } = await readList(page, {
    size: '10',
    ...(itemStatus && { itemStatuses: itemStatus }),
  })
  if (!Number.isSafeInteger(totalCount) || Number(totalCount) < 0) {
    throw new TypeError('토스 상품 수를 확인하지 못했습니다.')
  }
  return Number(totalCount)
}

export async function getProduct(page: Page, id: string): Promise<TossProductDetail> {
  const detail = tossProductDetail(await page.call(pathOf(id)))
  if (detail !== undefined) return detail
  throw new CodedError('TOSS_PRODUCT', '토스 상품 정보를 읽지 못했습니다.', { cls: 'drift' })
}

/** The same, but returns undefined when the product is gone. */
export const findProduct = (page: Page, id: string): Promise<TossProductDetail | undefined> =>
  getProduct(page, id).catch((error: unknown) => {
    if (isGoneProduct(error)) return undefined
    throw error
  })

const pathOf = (id: string) => `${PRODUCTS}/${encodeURIComponent(id)}`

/** The option fields that products of this category must fill. */
export async function fetchTossTemplate(page: Page, categoryId: number): Promise<TossOptionTemplate> {
  const { templateId } = recordOf(await page.call(`/v1/${CONSTRAINTS}/categories/${categoryId}`))
  const template = await page.call(`/v2/${CONSTRAINTS}/${encodeURIComponent(String(templateId))}`)
  if (isTemplate(template)) return template
  throw new CodedError('TOSS_OPTION_TEMPLATE', '토스 카테고리 옵션 양식을 읽지 못했습니다.', { cls: 'drift' })
}

function isTemplate(answer: unknown): answer is TossOptionTemplate {
  const { salesOptions, selectOneSaleOptions } = recordOf(answer)
  const isAxis = (axis: unknown) => {
    const { id, key, optionValueTemplate } = recordOf(axis)
    return typeof id === 'number' && typeof key === 'string' && 'formatType' in recordOf(optionValueTemplate)
  }
  const areAxes = (axes: unknown) => Array.isArray(axes) && axes.every(isAxis)
  return (
    areAxes(salesOptions) &&
    Array.isArray(selectOneSaleOptions) &&
    selectOneSaleOptions.every((group) => areAxes(recordOf(group).options))
  )
}

/** What Toss has against a product, in an unknown order and depth. */
export const rejectionReasons = (page: Page, id: string): Promise<unknown> =>
  page.call(`${pathOf(id)}/rejection-reasons`)

/** Toss acknowledges it at once. The items leave the list first, and the products two or three minutes later. */
export async function deleteProducts(page: Page, ids: readonly string[]) {
  for (const batch of batches(ids, IDS_AT_ONCE)) {
    await page.call(`${PRODUCTS}/delete/by-product-ids`, {
      method: 'POST',
      body: { productIds: batch.map(Number) },
    })
  }
}

/** `leaving`: it is deleted, but its row stands in the list for some minutes more. `kept`: it still exists. */
type DeletedState = 'gone' | 'leaving' | 'kept'

/** Deletes a product and looks what has become of it. */
export async function deleteAndConfirm(page: Page, id: string): Promise<DeletedState> {
  await deleteProducts(page, [id]).catch((error: unknown) => {
    // An earlier attempt has done it.
    if (!isGoneProduct(error)) throw error
  })
  // Only this proves it: a list may be late or empty.
  if ((await findProduct(page, id)) !== undefined) return 'kept'
  return (await rowsOf(page, [id])).length > 0 ? 'leaving' : 'gone'
}

interface HideTarget {
  /** Products with all their items. */
  productIds?: readonly string[]
  /** Single items. */
  productItemIds?: readonly string[]
}

/** Takes products or items off sale, or puts them back. Returns whether Toss has accepted all of it. */
export async function setHidden(
  page: Page,
  { productIds = [], productItemIds = [] }: HideTarget,
  hide: boolean,
): Promise<boolean> {
  const { failedProductIds, failedItemIds } = recordOf(
    await page.call('/v1/shopping-internal/product-items/update-hide-status', {
      method: 'PUT',
      body: { productIds: productIds.map(Number), productItemIds: productItemIds.map(Number), hide },
    }),
  )
  return ![failedProductIds, failedItemIds].some((failed) => Array.isArray(failed) && failed.length > 0)
}

/** Replaces a whole product. The answer proves nothing: read the product again. See `TossCallOptions` for `leaving`. */
export async function updateProduct(page: Page, id: string, body: TossUpdateBody, leaving?: () => void) {
  await page.call(pathOf(id), { method: 'PUT', body, leaving })
}
