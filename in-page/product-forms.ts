import { isRecord } from '../shared/base/checks'
import { PRODUCT_SEARCH, searchBody } from '../shared/smartstore/product-search'
import { request } from './center-request'
import { listedProducts, type ListedProduct } from './center-products'

const PAGE_SIZE = 200
const MOST_PAGES = 10
const MOST_POLLS = 20

/** The center's screens name themselves in their requests. */
const fromScreen = (name: string) => ({
  'content-type': 'application/json;charset=utf-8',
  'x-current-stateName': name,
  'x-to-stateName': name,
})

const fromList = (method: string, url: string, body: object) =>
  request(url, { method, headers: fromScreen('main.product.origin-list'), body: JSON.stringify(body) })

const changeMany = (method: string, query: string, body: object) =>
  fromList(method, `/api/products/bulk-update${query}`, body)

/** Finds all products whose seller code contains one of these, in all stores of the account. */
export async function findByCodes(codes: readonly string[]): Promise<ListedProduct[]> {
  const found: ListedProduct[] = []
  for (let page = 0; page < MOST_PAGES; page++) {
    const search = {
      searchKeywordType: 'SELLER_CODE',
      searchKeyword: codes.join(','),
      productStatusTypes: [],
      page,
      size: PAGE_SIZE,
    }
    const { rows } = listedProducts(await fromList('POST', PRODUCT_SEARCH, searchBody(search)))
    found.push(...rows)
    if (rows.length < PAGE_SIZE) return found
  }
  throw new Error('센터 검색 결과가 너무 많아 끝까지 읽지 못했습니다')
}

/** Reads what the center's edit screen shows of a product. */
export const readForm = (id: string): Promise<unknown> => request(`/api/products/${id}`)

export const saveForm = (body: object): Promise<unknown> =>
  request('/api/products', {
    method: 'PATCH',
    headers: fromScreen('main.product.edit'),
    body: JSON.stringify(body),
  })

export interface BulkOutcome {
  /** What the center says about the change. Only the product shows whether it has been made. */
  message: string
  /** The product afterwards. */
  form: unknown
}

/** Changes nothing but the stock, so the center does not check the rest of the product. */
export async function saveStock(id: string, stockQuantity: number, pollMs: number): Promise<BulkOutcome> {
  const productNos = [Number(id)]
  const answer = await changeMany(
    'POST',
    '?_action=bulkUpdateForm&productBulkUpdateDisplayType=STOCK',
    productNos,
  )
  if (!isRecord(answer) || !isRecord(answer.product)) {
    throw new Error('재고 일괄 변경 양식을 받지 못했습니다')
  }
  await changeMany('PATCH', '', {
    productNos,
    product: { ...answer.product, stockQuantity },
    savedTemplate: {},
    productBulkUpdateType: 'STOCK',
  })
  return outcomeFor(id, pollMs)
}

export async function stopSale(id: string, pollMs: number): Promise<BulkOutcome> {
  await changeMany('PATCH', '?_action=updateProductStatusType', {
    productNos: [Number(id)],
    productStatusType: 'SUSPENSION',
    productBulkUpdateType: 'SUSPENSION',
  })
  return outcomeFor(id, pollMs)
}

/** The center changes products after its answer. When it takes too long, the product itself decides. */
async function outcomeFor(id: string, pollMs: number): Promise<BulkOutcome> {
  let job: unknown
  for (let poll = 0; poll < MOST_POLLS; poll++) {
    await new Promise((resolve) => setTimeout(resolve, pollMs))
    job = await request('/api/products/bulk-update?_action=getBulkUpdateProgressResult')
    if (isRecord(job) && job.completed === true) break
  }
  return { message: messageIn(job), form: await readForm(id) }
}

function messageIn(job: unknown): string {
  const { errorMessage, productBulkUpdateResultVO: outcome } = isRecord(job) ? job : {}
  const reasons = isRecord(outcome) && isRecord(outcome.resultMessage) ? outcome.resultMessage : {}
  return [errorMessage, ...Object.values(reasons)]
    .map((reason) => (isRecord(reason) ? reason.message || reason.text : reason))
    .filter((reason) => typeof reason === 'string' && reason !== '')
    .join(' · ')
    .slice(0, 200)
}
