import { outside } from '../../shared/base/outside-text'
import { marketplaces } from '../../shared/market/marketplace'
import type { PriceTarget } from '../../shared/products/center/center-price'
import type { PreparedProduct } from '../../shared/products/prepared-product'
import type { McpDataSource, ProductStore } from './data-source'
import { productsByCode } from './margins'

/* What the seller reads before a change is made. Nobody knows their products by their codes. */

/** Somebody else has written it, perhaps the AI program itself: it must not look like a line of ours. */
const foreign = (text: string) => outside(text.replace(/\s+/g, ' '))

const storeLine = ({ title, marketplace }: ProductStore) =>
  `스토어: ${foreign(title)} (${marketplaces[marketplace].name})`

export async function priceLines(
  source: McpDataSource,
  store: ProductStore,
  changes: readonly { code: string; targets: readonly PriceTarget[] }[],
): Promise<string[]> {
  const codes = changes.map(({ code }) => code)
  const names = await namesIn(source, store, codes)
  const lines = changes.flatMap(({ code, targets }) =>
    targets.map(({ optionCode, price }) => {
      const option = optionCode === undefined ? '대표 가격' : names.optionName(code, optionCode)
      return `${names.productName(code)} · ${option} → ${price.toLocaleString('ko-KR')}원`
    }),
  )
  return [storeLine(store), ...lines]
}

export async function soldOutLines(
  source: McpDataSource,
  store: ProductStore,
  changes: readonly { code?: string; optionCodes: readonly string[] }[],
): Promise<string[]> {
  const codes = changes.flatMap(({ code }) => code ?? [])
  const names = await namesIn(source, store, codes)
  const lines = changes.flatMap(({ code, optionCodes }) => {
    if (code === undefined) return []
    const options = optionCodes.map((option) => names.optionName(code, option)).join(', ')
    return `${names.productName(code)} · ${options || '전체 옵션'} → 재고 0(품절)`
  })
  return [storeLine(store), ...lines]
}

/** Puts names before the codes, as far as they are known. */
async function namesIn(source: McpDataSource, { storeId }: ProductStore, codes: readonly string[]) {
  // The question can be asked without it.
  const products = await productsByCode(source, codes).catch(() => new Map<string, PreparedProduct>())
  return {
    /** The store's own name is the one that the seller sees everywhere. */
    productName(code: string) {
      const name = source.productName(storeId, code) ?? products.get(code)?.title
      return name ? `${foreign(name)} · ${code}` : code
    },
    optionName(code: string, optionCode: string) {
      const option = products.get(code)?.options.find(({ key }) => key === optionCode)
      const values = (option?.optionAttributes ?? []).flatMap(({ value }) => value || [])
      const written = foreign(optionCode)
      return values.length > 0 ? `${foreign(values.join(' / '))}(${written})` : written
    },
  }
}
