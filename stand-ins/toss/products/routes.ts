/*
 * Serves the product list, single products, changes, deletion, hiding and the option templates of
 * categories. Each product handler works out the merchant id, asks the book for products as of
 * `call.time`, which also ends inspections that are due, and throws a refusal before it changes
 * anything if the request is not acceptable. Deleting and hiding alter the objects the book hands
 * out in place, while a change of the form goes through `book.change`. Frozen products get the
 * same answer as others but stay as they are.
 */
import type { Call, Site } from '../../server'
import type { Account } from '../accounts'
import { refuse, shopOf, success } from '../envelope'
import { categoryOf } from './categories'
import { mistakeIn } from './mistakes'
import { detailOf, isInspected, type ProductForm, rowOf, summaryOf } from './product'
import type { ProductBook } from './product-book'

const API = '/api-public'
const PRODUCTS = `${API}/v2/shopping-internal/products`
const CONSTRAINTS = 'shopping-internal/product-constraint-templates'
const SIZES = ['10', '50', '100']
/**
 * Limits the ids in a list filter and in one deletion; filtering by codes has its own limit of 50.
 */
const MOST_AT_ONCE = 100
/** Template numbers are others than those of the categories. */
const TEMPLATES = 500_000

/**
 * A string, because the book keys its shops by string and the upload route compares it with a
 * string.
 */
export const merchantOf = (call: Call<Account, unknown>) => String(shopOf(call).merchantId)

/**
 * An absent filter stays undefined, which later lets every product through; `SELLING,SOLD_OUT`
 * becomes a set of two words.
 */
const listed = (text: string | undefined) => (text === undefined ? undefined : new Set(text.split(',')))

/** The list of products, and what is done with products that exist. */
export function productRoutes(api: Site<Account>, book: ProductBook) {
  // Deleted products and those of other shops end in the same refusal as unknown ids.
  const productOf = (call: Call<Account, unknown>) => {
    const product = book.find(merchantOf(call), call.params.id, call.time)
    if (product === undefined) throw refuse('PRODUCT_NOT_FOUND', '존재하지 않는 상품입니다.')
    return product
  }

  api.on(`GET ${API}/v2/shopping-internal/product-items/grouped-by-products`, (call) => {
    const merchantId = merchantOf(call)
    // Query values are text, hence the sizes as strings. A request without a size falls back to an
    // empty one and is refused.
    const { size = '', nextCursor = '0', itemStatuses, productManagementCodes, productIds } = call.query
    if (!SIZES.includes(size)) throw refuse('INVALID_PARAMETER', 'size 값을 확인해 주세요.')
    const [codes, ids, statuses] = [productManagementCodes, productIds, itemStatuses].map(listed)
    if ((codes?.size ?? 0) > 50 || (ids?.size ?? 0) > MOST_AT_ONCE) {
      throw refuse('INVALID_PARAMETER', '조회할 상품이 너무 많습니다.')
    }
    const found = book
      .listed(merchantId, call.time)
      .filter(
        (product) =>
          (codes?.has(product.form.productManagementCode) ?? true) &&
          (ids?.has(String(product.id)) ?? true) &&
          (statuses?.has(summaryOf(product).status) ?? true),
      )
    // The cursor is an offset into the filtered list. With 120 found and size 50, cursor 50 gives
    // rows 50 to 99 and the next cursor 100; cursor 100 gives the last 20 and null.
    const [start, end] = [Number(nextCursor), Number(nextCursor) + Number(size)]
    return success({
      items: found.slice(start, end).map(rowOf),
      paging: { nextCursor: end < found.length ? end : null, totalCount: found.length },
    })
  })

  api.on(`GET ${PRODUCTS}/:id`, (call) => success(detailOf(productOf(call))))
  api.on(`GET ${PRODUCTS}/:id/rejection-reasons`, (call) => {
    const { reasons } = productOf(call)
    // The empty lists come first so that the reasons found overwrite them, and a product without
    // reasons still has all three keys.
    return success({ productReasons: [], imageReasons: [], itemReasons: [], ...reasons })
  })

  api.on<ProductForm>(`PUT ${PRODUCTS}/:id`, (call) => {
    const product = productOf(call)
    if (isInspected(product)) {
      throw refuse('INVALID_STATUS', `상품 정보 변경할 수 없는 상태: ${product.inspection}`)
    }
    const { body } = call
    // Counts what is stored from the last save, not what the body brings: ten pictures pass, while
    // eleven block any further change.
    const stored = product.thumbnails.filter(({ source }) => source === 'SELLER').length
    // An id must belong to this very product; items without one are new. The optional call leaves
    // a body without items to `mistakeIn`.
    const strange = body.items?.some(
      ({ productItemId: id }) =>
        id !== undefined && !product.items.some(({ productItemId }) => productItemId === id),
    )
    const mistake =
      (stored > 10 ? '대표 이미지가 10개를 넘어 수정할 수 없습니다.' : undefined) ??
      (strange ? '존재하지 않는 옵션입니다.' : mistakeIn(body))
    if (mistake !== undefined) throw refuse('INVALID_PRODUCT', mistake)
    // May start a new inspection: after a refusal, or for new items if the book is set to inspect
    // them.
    book.change(product, body, call.time)
    return success(null)
  })

  api.on(`POST ${PRODUCTS}/delete/by-product-ids`, (call) => {
    const merchantId = merchantOf(call)
    const { productIds } = call.body
    const isList = Array.isArray(productIds) && productIds.every((id) => typeof id === 'number')
    if (!isList || productIds.length > MOST_AT_ONCE) throw refuse('INVALID_PARAMETER', 'productIds')
    const products = productIds.map((id) => book.find(merchantId, id, call.time))
    // Unknown ids are passed over as long as one product is found. An empty list is refused here
    // as well, since `every` holds for it.
    if (products.every((product) => product === undefined)) {
      throw refuse('PRODUCT_NOT_FOUND', '존재하지 않는 상품입니다.')
    }
    for (const product of products) if (product && !product.isFrozen) product.deletedAt = call.time
    return success(null)
  })

  api.on(`PUT ${API}/v1/shopping-internal/product-items/update-hide-status`, (call) => {
    const merchantId = merchantOf(call)
    const { productIds, productItemIds, hide } = call.body
    if (!Array.isArray(productIds) || !Array.isArray(productItemIds) || typeof hide !== 'boolean') {
      throw refuse('INVALID_PARAMETER', 'hide')
    }
    // The filter also does the work: it hides or shows the items of each product it finds and
    // keeps the ids that failed, which are unknown ones and products under inspection.
    const failedProductIds = productIds.filter((id) => {
      const product = book.find(merchantId, id, call.time)
      if (product === undefined || isInspected(product)) return true
      if (!product.isFrozen) for (const item of product.items) item.isHide = hide
      return false
    })
    // Products under inspection are left out, so their items are reported as failed below. The map
    // refers to the book's own items, which is why setting `isHide` on an entry takes effect
    // there.
    const products = book.of(merchantId, call.time).filter((product) => !isInspected(product))
    const items = new Map(
      products.flatMap((product) => product.items.map((item) => [item.productItemId, { product, item }])),
    )
    // Runs after the products, so an item named in both lists is set twice to the same value.
    const failedItemIds = productItemIds.filter((id) => {
      const found = items.get(Number(id))
      if (found !== undefined && !found.product.isFrozen) found.item.isHide = hide
      return found === undefined
    })
    return success({ failedProductIds, failedItemIds })
  })

  api.on(`GET ${API}/v1/${CONSTRAINTS}/categories/:id`, (call) => {
    shopOf(call)
    const category = categoryOf(call.params.id)
    if (category === undefined) throw refuse('CATEGORY_NOT_FOUND', '존재하지 않는 카테고리입니다.')
    // The next route takes the offset off again: category 90202 has template 590202, and asking
    // for 590202 leads back to 90202.
    return success({ templateId: TEMPLATES + category.id })
  })
  api.on(`GET ${API}/v2/${CONSTRAINTS}/:id`, (call) => {
    shopOf(call)
    const category = categoryOf(Number(call.params.id) - TEMPLATES)
    if (category === undefined) throw refuse('TEMPLATE_NOT_FOUND', '존재하지 않는 양식입니다.')
    return success({ ...category.options, searchOptions: [], productNoticeInfoTemplateTypes: [] })
  })
}
