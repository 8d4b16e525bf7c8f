/* oxlint-disable no-underscore-dangle -- the names of page-globals.ts */
import { isRecord } from '../shared/base/checks'
import { type ExportedProduct, ProductCsvError, productsInCsv } from '../shared/products/keeping/product-csv'
import { PRODUCT_STATUSES } from '../shared/products/center/product-status'
import { noWords, productListHeaders } from '../shared/smartstore/product-search'
import { request } from './center-request'
import { ownFetch } from './own-fetch'
import { page } from './page-globals'

interface ExportLimits {
  pollMs: number
  maxMs: number
  maxBytes: number
}

/** What the center said last of its work on the file. */
interface LastAnswer {
  polls: number
  ms: number
  last: Record<string, unknown>
}

export type ExportOutcome =
  | { state: 'complete'; products: number }
  /** The file is not what we know. */
  | { state: 'format'; message: string; headers: string[] }
  | { state: 'no-token'; keys: string[] }
  /** The center does not go on with the file. */
  | ({ state: 'stopped' } & LastAnswer)
  | ({ state: 'timeout' } & LastAnswer)

const HEALTH = '/api/v2/products/async-download/health'

/**
 * Lets the center write all products of the store into a file, and reads it here, where it may take its time. The products
 * wait in the page for `takeProducts`. The center gives up when nobody asks for some seconds how far it is.
 */
export async function exportProducts({ pollMs, maxMs, maxBytes }: ExportLimits): Promise<ExportOutcome> {
  const headers = productListHeaders(location.origin)
  const created = await request('/api/products-for-excel/list/download-excel-async', {
    method: 'POST',
    headers,
    body: JSON.stringify(everyProduct),
  })
  const { token }: Record<string, unknown> = isRecord(created) ? created : {}
  if (typeof token !== 'string' || token === '') {
    return { state: 'no-token', keys: isRecord(created) ? Object.keys(created).slice(0, 20) : [] }
  }
  const started = Date.now()
  for (let polls = 1; ; polls++) {
    await new Promise((resolve) => setTimeout(resolve, pollMs))
    const body = JSON.stringify({ token })
    const answer = await request(HEALTH, { method: 'PATCH', headers, body })
    const type = isRecord(answer) ? answer.type : undefined
    if (type === 'COMPLETE') break
    const ms = Date.now() - started
    const last = summaryOf(answer)
    if (type !== 'READY' && type !== 'PROCESSING') return { state: 'stopped', polls, ms, last }
    if (ms > maxMs) {
      await ownFetch(`${HEALTH}?token=${encodeURIComponent(token)}`, { method: 'DELETE', headers }).catch(
        () => {},
      )
      return { state: 'timeout', polls, ms, last }
    }
  }
  try {
    page.__kovelaExported = productsInCsv(await download(token, maxBytes))
  } catch (error) {
    if (!(error instanceof ProductCsvError)) throw error
    return { state: 'format', message: error.message, headers: error.headers }
  }
  return { state: 'complete', products: page.__kovelaExported.length }
}

/** Hands out the next products that were read. */
export function takeProducts(count: number): ExportedProduct[] {
  const products = page.__kovelaExported?.splice(0, count) ?? []
  if (page.__kovelaExported?.length === 0) delete page.__kovelaExported
  return products
}

async function download(token: string, maxBytes: number): Promise<string> {
  const answer = await ownFetch('/api/v2/products/async-download/download', {
    method: 'POST',
    headers: { accept: '*/*', 'content-type': 'application/x-www-form-urlencoded' },
    // The center wants the token as JSON, quotes included.
    body: new URLSearchParams({ data: JSON.stringify(token) }).toString(),
  })
  if (!answer.ok) throw Object.assign(new Error(`HTTP ${answer.status}`), { status: answer.status })
  const tooLarge = () => new Error('엑셀 파일이 너무 큽니다.')
  if (Number(answer.headers.get('content-length')) > maxBytes) throw tooLarge()
  const text = await answer.text()
  if (text.length > maxBytes) throw tooLarge()
  return text
}

/** For the log: short texts and numbers, but no lists or objects. */
function summaryOf(answer: unknown): Record<string, unknown> {
  if (!isRecord(answer)) return { value: Array.isArray(answer) ? 'array' : typeof answer }
  const shown = (value: unknown) => {
    if (typeof value === 'string') return value.slice(0, 120)
    if (Array.isArray(value)) return 'array'
    return isRecord(value) ? 'object' : value
  }
  return Object.fromEntries(
    Object.entries(answer)
      .slice(0, 15)
      .map(([name, value]) => [name, shown(value)]),
  )
}

/** The conditions of the center's own search screen, all fields of it. */
const everyProduct = {
  ...noWords,
  searchDynamicPricingType: 'ALL',
  searchPeriodType: 'PROD_REG_DAY',
  stockQuantity: '',
  remainSalePeriod: '',
  bundleGroup: '',
  deliveryFeeType: '',
  deliveryFeePayType: '',
  deliveryAttributeType: '',
  productKindType: '',
  etcCondition: '',
  subscriptionType: '',
  logisticsCompanyNo: '',
  deliveryCompanyId: '',
  useDeliveryCompany: true,
  evaluateSkuStatusType: '',
  dynamicPricingAvailabilityType: null,
  unitPriceObligationType: null,
  fromDate: '',
  toDate: '',
  viewData: {
    productStatusTypes: [...PRODUCT_STATUSES, ''],
    channelServiceTypes: ['STOREFARM', 'WINDOW', ''],
    pageSize: 100,
  },
  useSizeType: '',
  groupProductSearchType: '',
  searchOrderType: 'REG_DATE',
  productStatusTypes: PRODUCT_STATUSES,
  channelServiceTypes: ['STOREFARM', 'WINDOW'],
}
