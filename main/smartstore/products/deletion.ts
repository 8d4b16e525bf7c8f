import productsText from '../../../in-page/center-products?text'
import type { ProductSearch } from '../../../in-page/center-products'
import soldOrdersText from '../../../in-page/sold-orders?text'
import { isRecord } from '../../../shared/base/checks'
import { MINUTE, SECOND } from '../../../shared/base/time'
import { fingerprint } from '../../../shared/diagnostics/contract-shape'
import { PRODUCT_STATUSES } from '../../../shared/products/center/product-status'
import { pageScript } from '../../base/page-script'
import type { Clock } from '../../base/clock'
import { diag } from '../../diagnostics/diag'
import type {
  DeletePort,
  DeletionJob,
  MarketDeletion,
  ProductVisits,
  SoldOrder,
} from '../../market/products/deletion'
import { ShortLists } from '../../market/orders/short-lists'
import { type CenterPage, withReason } from '../center/center-page'
import type { WithCenterSession } from '../center/center-session'
import { ordersQuery } from '../collection/queries'

const products = pageScript<typeof import('../../../in-page/center-products')>(productsText)
const soldOrders = pageScript<typeof import('../../../in-page/sold-orders')>(soldOrdersText)

/** Pages of orders that one script reads. They are turned no faster than a person does. */
const PAGES_PER_SCRIPT = 100
const MOST_PAGES = 400

const BULK_CHANGES = '/api/products/bulk-update'

/** Deletes products in the SmartStore center. */
export function smartstoreDeletion(
  withCenterSession: WithCenterSession,
  clock: Pick<Clock, 'now'>,
): MarketDeletion {
  const short = new ShortLists(clock)
  return {
    progressTimeoutMs: 3 * MINUTE,
    withCenter(storeId, work) {
      const mayDo = (isWhole: boolean) => short.mayDo(storeId, isWhole)
      return withCenterSession(storeId, ({ accountId, run }) =>
        work({ accountId, run: (task) => run((page) => task(deletePort(page, mayDo))) }),
      )
    },
  }
}

/** What the deletion asks, on a page that works for the store. `mayDo`: whether a list of orders is enough (see `ShortLists`). */
export function deletePort(
  page: Pick<CenterPage, 'centerCall' | 'assertOwnStore' | 'otherStore' | 'store'>,
  mayDo = (isWhole: boolean) => isWhole,
): Required<Omit<DeletePort, 'pageSize'>> {
  const search = (wanted: ProductSearch) => page.centerCall(products.call('searchProducts', wanted))
  /** Read once, when the page has just begun to work for the store: what another store has sold protects nothing here. */
  let merchantNo: string | undefined
  return {
    async orders({ from, to }) {
      const orders: SoldOrder[] = []
      let missing = 0
      for (let firstPage = 1; firstPage <= MOST_PAGES; firstPage += PAGES_PER_SCRIPT) {
        const question = { query: ordersQuery, from, to, firstPage, pages: PAGES_PER_SCRIPT, merchantNo }
        const answer = await page.centerCall(soldOrders.call('readSoldOrders', question), {
          limitMs: 3 * MINUTE,
        })
        if (merchantNo === undefined) await page.assertOwnStore()
        ;({ merchantNo } = answer)
        orders.push(...answer.orders)
        missing += answer.missing
        if (answer.more) continue
        // What is missing here would count as never sold, and be deleted.
        if (mayDo(missing === 0)) return orders
        throw new Error(`주문 이력 ${missing}건을 받지 못했습니다. 삭제하지 않았습니다.`)
      }
      throw new Error('주문 이력이 너무 많아 끝까지 읽지 못했습니다.')
    },

    async visits(days) {
      const answer = await page.centerCall(products.call('readVisits', days))
      await page.assertOwnStore()
      return visitsIn(answer)
    },

    products: (productStatusTypes, number, size) => search({ productStatusTypes, page: number, size }),

    async findByChannelNos(channelNos) {
      const searchKeyword = channelNos.join(',')
      // An empty keyword would find everything.
      if (searchKeyword === '') return []
      const { rows } = await search({
        productStatusTypes: PRODUCT_STATUSES,
        searchKeyword,
        page: 0,
        size: channelNos.length,
      })
      // Products of this store are missing in the lists of all others, and would count as deleted.
      await page.assertOwnStore()
      return rows
    },

    async startDelete(ids) {
      const answer = await page
        .centerCall(products.call('startDelete', ids), { sendOnce: true })
        .catch((error: unknown) => {
          throw withReason(error)
        })
      const { data, ...plain } = isRecord(answer) ? answer : {}
      const { status } = isRecord(data) ? data : plain
      if (typeof status === 'string') return { status }
      diag.log({
        level: 'error',
        area: 'smartstore',
        operation: 'product-delete',
        code: 'CONTRACT_CHANGED',
        message: '센터 응답 구조 변경: 상품 일괄 삭제 응답 status',
        expected: 'status:string',
        storeId: page.store.storeId,
        shape: fingerprint(answer),
        http: { method: 'PATCH', path: BULK_CHANGES },
      })
      return {}
    },

    async progress() {
      const job = await bulkProgress(page)
      // Another store's last change has ended long ago.
      return job?.completed && (await page.otherStore()) !== undefined ? undefined : job
    },
  }
}

/** What has become of the store's last change to many products at once. Undefined before the first one. */
async function bulkProgress(page: Pick<CenterPage, 'centerCall'>): Promise<DeletionJob | undefined> {
  const answer = await page.centerCall(products.call('readBulkProgress'), { limitMs: 30 * SECOND })
  return answer === undefined || answer === null ? undefined : jobIn(answer)
}

/** Channel numbers may stand together in one key: `{"5000000001":…}`. */
function numbersIn(key: string): string[] {
  if (!key.startsWith('{')) return [key]
  try {
    return Object.keys(JSON.parse(key))
  } catch {
    return [key]
  }
}

const short = (text: unknown) => (typeof text === 'string' ? text.slice(0, 200) : undefined)

function jobIn(answer: unknown): DeletionJob {
  const { completed, errorMessage, productBulkUpdateResultVO: outcome } = isRecord(answer) ? answer : {}
  if (typeof completed !== 'boolean') throw new Error('일괄 변경 진행 응답 형식 오류')
  const { successIds, resultMessage } = isRecord(outcome) ? outcome : {}
  const messages = new Map<string, string>()
  for (const [key, value] of Object.entries(isRecord(resultMessage) ? resultMessage : {})) {
    const { message, text } = isRecord(value) ? value : { message: value, text: '' }
    for (const number of numbersIn(key)) messages.set(number, short(message) ?? short(text) ?? '')
  }
  const job: DeletionJob = {
    completed,
    successIds: Array.isArray(successIds) ? successIds.map(String) : [],
    messages,
  }
  const error = short(errorMessage)
  return error === undefined ? job : { ...job, errorMessage: error }
}

function visitsIn(answer: unknown): ProductVisits[] {
  const changed = () => new Error('방문 분석 응답 형식 오류')
  const metrics: unknown = isRecord(answer) ? answer.metrics : undefined
  if (!Array.isArray(metrics)) throw changed()
  return metrics.flatMap((row: unknown) => {
    const { dimension, visitCount } = isRecord(row) ? row : {}
    const channelProductNo = String(isRecord(dimension) ? dimension.channelProductNo : undefined)
    // The first row counts the whole store.
    if (channelProductNo === 'ALL') return []
    const visits =
      typeof visitCount === 'string' && /^\d+$/.test(visitCount) ? Number(visitCount) : visitCount
    if (!/^\d+$/.test(channelProductNo) || typeof visits !== 'number' || !Number.isFinite(visits)) {
      throw changed()
    }
    return [{ channelProductNo, visits }]
  })
}
