import { expectOf } from '../../diagnostics/capabilities'
import { mismatches } from '../../diagnostics/contract-shape'
import type { ProductCounts, ProductStatusCounts } from './counts'

/** The product counts on the center's home page. */
export const PRODUCT_COUNTS_PATH = '/api/v1/sellers/dashboards/channel/products'
/** The tabs above the center's product list. */
export const PRODUCT_STATUSES_PATH = '/api/product/origin-search?_action=getProductStatusTypeCountMap'

/** `shape`: the structure of the response has changed. `value`: a number in it is not valid. */
export type ParsedCounts<Counts> =
  { ok: true; counts: Counts } | { ok: false; kind: 'shape' | 'value'; detail: string }

export function parseProductCounts(answer: unknown): ParsedCounts<ProductCounts> {
  const expected = expectOf('smartstore', 'product-counts', PRODUCT_COUNTS_PATH)
  const changed = mismatches(answer, expected)
  if (changed.length > 0) return { ok: false, kind: 'shape', detail: changed.join(', ') }
  const { onSaleProductCount, onOutOfStockProductCount, modifyRequestProductCount } = fieldsOf(answer)
  return counted<ProductCounts>({
    onSale: onSaleProductCount,
    outOfStock: onOutOfStockProductCount,
    modifyRequest: modifyRequestProductCount,
  })
}

const statuses = {
  SALE: 'sale',
  OUTOFSTOCK: 'outOfStock',
  WAIT: 'wait',
  UNADMISSION: 'unadmission',
  REJECTION: 'rejection',
  SUSPENSION: 'suspension',
  CLOSE: 'close',
  PROHIBITION: 'prohibition',
} as const

const noProducts = {
  sale: 0,
  outOfStock: 0,
  wait: 0,
  unadmission: 0,
  rejection: 0,
  suspension: 0,
  close: 0,
  prohibition: 0,
}

/** The response leaves out statuses without products. */
export function parseProductStatusCounts(answer: unknown): ParsedCounts<ProductStatusCounts> {
  if (typeof answer !== 'object' || answer === null || Array.isArray(answer)) {
    return { ok: false, kind: 'shape', detail: '상품 상태 맵:object' }
  }
  const fields = fieldsOf(answer)
  const present = Object.entries(statuses).filter(([status]) => Object.hasOwn(fields, status))
  if (present.length === 0 && Object.keys(fields).length > 0) {
    const detail = `상품 상태 키 필요: ${Object.keys(statuses).join(', ')}`
    return { ok: false, kind: 'shape', detail }
  }
  const changed = present.filter(([status]) => !['number', 'string'].includes(typeof fields[status]))
  if (changed.length > 0) {
    const detail = changed.map(([status]) => `${status}:string|number`).join(', ')
    return { ok: false, kind: 'shape', detail }
  }
  const parsed = counted<Omit<ProductStatusCounts, 'total'>>({
    ...noProducts,
    ...Object.fromEntries(present.map(([status, name]) => [name, fields[status]])),
  })
  if (!parsed.ok) return parsed
  const total = Object.values(parsed.counts).reduce((sum, count) => sum + count, 0)
  return { ok: true, counts: { total, ...parsed.counts } }
}

function counted<Counts extends object>(found: Record<keyof Counts, unknown>): ParsedCounts<Counts> {
  const entries = Object.entries(found).map(([name, value]) => ({ name, value, count: countOf(value) }))
  const bad = entries.filter(({ count }) => !Number.isInteger(count) || count < 0)
  if (bad.length > 0) {
    const detail = bad.map(({ name, value }) => `${name}=${masked(value)}`).join(', ')
    return { ok: false, kind: 'value', detail: `음수가 아닌 정수 필요: ${detail}` }
  }
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- every name that was given has its number now
  return { ok: true, counts: Object.fromEntries(entries.map(({ name, count }) => [name, count])) as Counts }
}

/** The center writes some numbers as text, with commas for thousands. */
function countOf(value: unknown): number {
  if (typeof value === 'number') return value
  const text = String(value).trim()
  return /^(\d+|\d{1,3}(,\d{3})+)$/.test(text) ? Number(text.replaceAll(',', '')) : Number.NaN
}

/** Shows the format of a value without its digits. */
const masked = (value: unknown) => JSON.stringify(String(value).replaceAll(/\d/g, '9').slice(0, 20))

const fieldsOf = (value: unknown): Record<string, unknown> => ({ ...Object(value) })
