import { z } from 'zod'
import type { PriceTarget } from '../../shared/products/center/center-price'
import type { SoldOutOption } from '../../shared/products/center/center-product'
import type { PreparedProduct } from '../../shared/products/prepared-product'
import { ocCost, PRICE_FEE_ESTIMATES } from '../../shared/products/product-margin'
import { normalizeProductCode } from '../../shared/products/seller-code'
import { looseTitle } from '../../shared/stores/stores'
import { messageOf } from '../base/errors'
import type { WinnerCandidate } from '../market/products/winner-candidates'
import { priceLines, soldOutLines } from './change-lines'
import type { McpDataSource, ProductStore } from './data-source'
import { floorOf, marginAt, plannedMargins, productsByCode, refusalOf } from './margins'
import {
  centerRead,
  centerWrite,
  optionCode,
  paging,
  productCode,
  readOnly,
  store,
  type Tool,
  tool,
} from './tool-kit'

const NOT_A_CODE = '상품코드 형식이 아닙니다'
const DECLINED = '코벨라 앱에서 사용자가 실행을 취소했습니다.'

/** Prices, what is left of them, and stocks, in the seller centers. */
export const priceTools: Tool[] = [
  tool({
    name: 'list_toss_winner_candidates',
    description:
      '토스 가격관리에서 위너가로 맞출 수 있다고 표시된 내 상품 옵션을 위너가와의 차이(decreaseRate)가 작은 순서로 봅니다. 기본으로는 위너가로 내려도 추정 마진율이 하한 이상인 옵션만 줍니다. 하한은 minMarginRate 와 스토어의 자동 발주 최저 수익율 중 큰 값입니다. 옵션마다 위너가에 맞는 판매가(targetSalePrice), 그때의 마진(marginAtTarget), 지금 마진(marginNow)을 줍니다. 토스 요청을 아끼려고 한 번에 상품 상세를 30건까지만 읽습니다. 스토어에 truncated 가 true 로 오면 note 를 읽고 같은 요청을 다시 해 이어서 확인하세요. 가격은 update_prices 로 바꿉니다. 토스 전용입니다.',
    hints: centerRead,
    arguments: {
      store: z.string().optional().describe('토스 스토어 id 또는 이름. 생략하면 모든 토스 스토어'),
      limit: paging.limit.describe('가져올 개수'),
      minMarginRate: z
        .number()
        .min(0)
        .max(100)
        .optional()
        .describe('사용자가 말한 최저 마진율(%). 스토어의 하한이 더 높으면 그 값을 씁니다'),
      includeBelowFloor: z.boolean().default(false).describe('하한보다 낮거나 원가를 모르는 옵션도 포함'),
    },
    async run({ store: key, minMarginRate = 0, ...asked }, { source }) {
      const stores = await tossStores(source, key)
      const answers = []
      for (const one of stores) {
        const floor = Math.max(minMarginRate, floorOf(source, one.storeId))
        // oxlint-disable-next-line no-await-in-loop -- one after another: they share the lane of their marketplace
        answers.push(await winnersOf(source, one, { ...asked, floor }))
      }
      return { feeEstimates: PRICE_FEE_ESTIMATES, stores: answers }
    },
  }),
  tool({
    name: 'get_product_costs',
    description:
      '상품코드로 오너클랜 원가(옵션가), 오너클랜 배송비, 판매 상태를 상품 DB 에서 읽습니다. price(배송비를 뺀 고객 판매가)를 주면 자동 발주와 같은 공식으로 마진율과 하한 미달 여부(belowMinMargin)도 줍니다. 매출과 원가 모두 배송비를 빼고, 마켓 수수료는 예상값입니다. 모든 마켓에서 씁니다.',
    hints: readOnly,
    arguments: {
      store,
      items: z
        .array(
          z.object({
            productCode,
            optionCode,
            price: z.number().int().min(10).optional().describe('마진을 계산할 고객 판매가(원)'),
          }),
        )
        .min(1)
        .max(100),
    },
    async run({ store: key, items }, { source }) {
      const found = await findStore(source, key)
      const floor = floorOf(source, found.storeId)
      const codes = items.flatMap((item) => normalizeProductCode(item.productCode) ?? [])
      const products = await productsByCode(source, codes)
      return {
        storeId: found.storeId,
        marketplace: found.marketplace,
        minMarginRate: floor,
        feeEstimates: PRICE_FEE_ESTIMATES[found.marketplace],
        items: items.map((item) => costOf(item, products, found, floor)),
      }
    },
  }),
  tool({
    name: 'update_prices',
    description:
      '판매자센터에서 상품이나 옵션의 고객 판매가(즉시할인을 뺀 값, 배송비 제외)를 바꿉니다. 모든 마켓에서 됩니다. 한 번에 10개 상품까지만 보내고, 더 많으면 여러 번 나눠 호출하세요. 상품 하나에 10초 넘게 걸릴 수 있습니다. 스마트스토어와 11번가는 10원 단위, 토스는 1원 단위이고 정가를 넘을 수 없습니다. optionCode 가 없으면 대표 가격이 바뀌고, 다른 옵션은 지금의 차이를 유지하며 함께 움직입니다. 바뀌는 옵션이 스토어의 최저 수익율보다 낮아지는 상품은 바꾸지 않고 rejected 로 답합니다(allowBelowMinMargin 제외). dryRun 은 계획과 마진만 답합니다(planned). 오류가 나면 failed 입니다. 나중에 오너클랜이 가격·재고·옵션 변경을 알리면 앱의 자동 동기화가 평소 공식으로 가격을 다시 맞춥니다.',
    hints: centerWrite,
    arguments: {
      store,
      items: z
        .array(
          z.object({
            productCode,
            optionCode,
            price: z.number().int().min(10).describe('새 고객 판매가(원)'),
          }),
        )
        .min(1)
        .max(50),
      dryRun: z.boolean().default(false).describe('바꾸지 않고 계획과 마진만 확인'),
      allowBelowMinMargin: z
        .boolean()
        .default(false)
        .describe('사용자가 최저 수익율보다 낮춰도 된다고 분명히 말했을 때만 true'),
    },
    async run({ store: key, items, dryRun, allowBelowMinMargin }, { source, confirmWrite, isStopped }) {
      const found = await findStore(source, key)
      const { targets, invalid } = targetsByCode(items)
      const answer = {
        storeId: found.storeId,
        marketplace: found.marketplace,
        minMarginRate: floorOf(source, found.storeId),
        dryRun,
      }
      const rest = invalid.length > 0 ? { invalidProductCodes: invalid } : {}
      if (!dryRun && confirmWrite && targets.size > 0) {
        const approved = await confirmWrite({
          tool: 'update_prices',
          title: '판매가 변경',
          lines: await priceLines(source, found, targets),
          ...(allowBelowMinMargin && { warning: '최저 수익율보다 낮아져도 바꾸도록 요청되었습니다.' }),
        })
        if (!approved) {
          const results = Array.from(targets.keys(), (code) => ({
            productCode: code,
            state: 'rejected',
            reason: DECLINED,
          }))
          return { ...answer, results, ...rest }
        }
      }
      // The guard answers at once, so the costs must be known before. Those of before the question may be old by now.
      const products = await productsByCode(source, [...targets.keys()])
      const results = []
      for (const [code, prices] of targets) {
        if (isStopped()) break
        const change = { product: products.get(code), dryRun, allowBelowMinMargin }
        // oxlint-disable-next-line no-await-in-loop -- a store takes one change at a time
        results.push(await setPrices(source, found, code, prices, { ...change, floor: answer.minMarginRate }))
      }
      return { ...answer, results, ...rest }
    },
  }),
  tool({
    name: 'set_soldout',
    description:
      '판매자센터에서 상품이나 옵션의 재고를 0으로 바꿉니다. 삭제, 숨김, 판매중지는 하지 않습니다. 모든 마켓에서 됩니다. 한 번에 10개 상품까지만 보내고, 더 많으면 여러 번 나눠 호출하세요. optionCodes 가 없으면 상품 전체입니다. 검수 중인 토스 상품은 바꿀 수 없어 rejected 로 답합니다.',
    hints: centerWrite,
    arguments: {
      store,
      items: z
        .array(
          z.object({
            productCode,
            optionCodes: z
              .array(z.string())
              .optional()
              .describe('품절할 오너클랜 옵션코드. 생략하면 상품 전체'),
          }),
        )
        .min(1)
        .max(50),
    },
    async run({ store: key, items }, { source, confirmWrite, isStopped }) {
      const found = await findStore(source, key)
      const { storeId, marketplace } = found
      const wanted = items.map(({ productCode: written, optionCodes = [] }) => ({
        written,
        code: normalizeProductCode(written),
        optionCodes,
      }))
      const valid = wanted.flatMap(({ code, optionCodes }) => (code ? [{ code, optionCodes }] : []))
      if (confirmWrite && valid.length > 0) {
        const approved = await confirmWrite({
          tool: 'set_soldout',
          title: '품절 처리',
          lines: await soldOutLines(source, found, valid),
        })
        if (!approved) {
          const results = wanted.map(({ written, code }) =>
            notSoldOut(code ?? written, 'rejected', code ? DECLINED : NOT_A_CODE),
          )
          return { storeId, marketplace, results }
        }
      }
      const products = await productsByCode(
        source,
        valid.map(({ code }) => code),
      )
      const results = []
      for (const { written, code, optionCodes } of wanted) {
        if (isStopped()) break
        results.push(
          code
            ? // oxlint-disable-next-line no-await-in-loop -- a store takes one change at a time
              await soldOut(source, found, code, optionsOf(optionCodes, products.get(code)))
            : notSoldOut(written, 'rejected', NOT_A_CODE),
        )
      }
      return { storeId, marketplace, results }
    },
  }),
]

const describeStores = (stores: readonly ProductStore[]) =>
  stores.map(({ title, storeId, marketplace }) => `${title}(${storeId}, ${marketplace})`).join(', ')

/** Throws a refusal unless exactly one store is meant: sellers give their shops on all marketplaces the same name. */
async function findStore({ productStores }: McpDataSource, key: string): Promise<ProductStore> {
  const stores = await productStores()
  if (stores.length === 0) throw new Error('앱에서 관리하는 판매 스토어가 없습니다.')
  const byId = stores.find(({ storeId }) => storeId === key.trim())
  if (byId) return byId
  const [found, ...others] = stores.filter(({ title }) => looseTitle(title) === looseTitle(key))
  if (found === undefined) {
    throw new Error(`'${key}' 스토어를 찾지 못했습니다. 스토어: ${describeStores(stores)}`)
  }
  if (others.length > 0) {
    const named = describeStores([found, ...others])
    throw new Error(`'${key}' 이름의 스토어가 여러 개입니다. 스토어 id 로 지정하세요. 스토어: ${named}`)
  }
  return found
}

/** Reading harms nothing, so a name may mean several stores. */
async function tossStores({ productStores }: McpDataSource, key = ''): Promise<ProductStore[]> {
  const stores = (await productStores()).filter(({ marketplace }) => marketplace === 'toss')
  const wanted = looseTitle(key)
  const found = stores.filter(
    ({ storeId, title }) => wanted === '' || storeId === key.trim() || looseTitle(title) === wanted,
  )
  if (found.length > 0) return found
  if (stores.length === 0) throw new Error('앱에서 관리하는 토스 스토어가 없습니다.')
  const titles = stores.map(({ title }) => title).join(', ')
  throw new Error(`'${key}' 토스 스토어를 찾지 못했습니다. 토스 스토어: ${titles}`)
}

interface WinnersAsked {
  limit: number
  includeBelowFloor: boolean
  floor: number
}

/** A store that fails does not keep the others from answering. */
async function winnersOf(source: McpDataSource, tossStore: ProductStore, asked: WinnersAsked) {
  const { storeId, title } = tossStore
  const { limit, includeBelowFloor, floor } = asked
  const products = new Map<string, PreparedProduct>()
  const marginOf = (candidate: WinnerCandidate, price: number) =>
    marginAt(tossStore, products.get(candidate.productCode), candidate.optionCode, price, floor)
  const isWorthwhile = (candidate: WinnerCandidate) =>
    includeBelowFloor ||
    (marginOf(candidate, candidate.targetSalePrice)?.belowMinMargin === false &&
      products.get(candidate.productCode)?.status === 'valid')
  try {
    const { candidates, ...list } = await source.tossWinnerCandidates(storeId, limit, async (batch) => {
      const codes = batch.map((candidate) => candidate.productCode)
      for (const [code, product] of await productsByCode(source, codes)) products.set(code, product)
      return batch.map(isWorthwhile)
    })
    return {
      storeId,
      title,
      minMarginRate: floor,
      ...list,
      candidates: candidates.map((candidate) => ({
        ...candidate,
        ocStatus: products.get(candidate.productCode)?.status ?? 'not_found',
        marginNow: marginOf(candidate, candidate.salePrice),
        marginAtTarget: marginOf(candidate, candidate.targetSalePrice),
      })),
    }
  } catch (error) {
    return { storeId, title, error: messageOf(error, '위너가 후보를 가져오지 못했습니다.') }
  }
}

interface CostAsked {
  productCode: string
  optionCode?: string
  price?: number
}

function costOf(
  { productCode: written, optionCode: option, price }: CostAsked,
  products: ReadonlyMap<string, PreparedProduct>,
  inStore: ProductStore,
  floor: number,
) {
  const code = normalizeProductCode(written)
  const product = code && products.get(code)
  if (!product) {
    const reason = code ? '코벨라 DB 에 없는 상품입니다' : NOT_A_CODE
    return { productCode: written, optionCode: option, found: false, reason }
  }
  const cost = ocCost(product, option)
  return {
    productCode: code,
    optionCode: option,
    found: true,
    title: product.title,
    ocStatus: product.status,
    ...(cost === undefined
      ? { reason: '오너클랜 옵션코드를 찾지 못했습니다' }
      : { cost, shippingFee: product.deliveryFee ?? 0 }),
    ...(!option &&
      product.options.length > 0 && {
        options: product.options.map(({ key, price: own, quantity, optionAttributes }) => ({
          optionCode: key,
          cost: own ?? product.price,
          quantity,
          attributes: optionAttributes,
        })),
      }),
    ...(price !== undefined &&
      cost !== undefined && { price, margin: marginAt(inStore, product, option, price, floor) }),
  }
}

/** The prices of each product, in the order in which the products were named first. */
function targetsByCode(items: readonly { productCode: string; optionCode?: string; price: number }[]) {
  const targets = new Map<string, PriceTarget[]>()
  const invalid: string[] = []
  for (const { productCode: written, optionCode: option, price } of items) {
    const code = normalizeProductCode(written)
    const target = option ? { optionCode: option, price } : { price }
    if (code === undefined) invalid.push(written)
    else targets.set(code, [...(targets.get(code) ?? []), target])
  }
  return { targets, invalid }
}

interface PriceChange {
  product: PreparedProduct | undefined
  floor: number
  dryRun: boolean
  allowBelowMinMargin: boolean
}

async function setPrices(
  source: McpDataSource,
  inStore: ProductStore,
  code: string,
  targets: readonly PriceTarget[],
  { product, floor, dryRun, allowBelowMinMargin }: PriceChange,
) {
  try {
    const { options, ...result } = await source.setPrices(inStore, code, targets, {
      dryRun,
      guard: (planned) =>
        allowBelowMinMargin
          ? undefined
          : refusalOf(planned, plannedMargins(inStore, product, planned, floor), floor),
      ocOptions: (product?.options ?? []).flatMap(supplierOption),
    })
    const margins = plannedMargins(inStore, product, options, floor)
    return { ...result, options: options.map((option, index) => ({ ...option, margin: margins[index] })) }
  } catch (error) {
    return { productCode: code, state: 'failed', reason: messageOf(error, '판매가를 바꾸지 못했습니다') }
  }
}

/** Centers that do not keep our codes find an option by its values. */
const supplierOption = ({ key, optionAttributes }: PreparedProduct['options'][number]) =>
  key ? [{ key, attributes: optionAttributes.filter(({ name, value }) => name && value) }] : []

/** Undefined for the whole product. An option that the supplier lacks is reported back by the marketplace. */
function optionsOf(
  codes: readonly string[],
  product: PreparedProduct | undefined,
): SoldOutOption[] | undefined {
  if (codes.length === 0) return undefined
  const known = new Map(
    (product?.options ?? []).flatMap(supplierOption).map((option) => [option.key, option]),
  )
  return codes.map((code) => known.get(code) ?? { key: code, attributes: [] })
}

const notSoldOut = (code: string, state: 'rejected' | 'failed', reason: string) => ({
  productCode: code,
  state,
  reason,
  zeroed: 0,
  unmatched: [],
})

async function soldOut(
  source: McpDataSource,
  inStore: ProductStore,
  code: string,
  options: SoldOutOption[] | undefined,
) {
  try {
    const result = await source.soldOut(inStore, code, options)
    const missed = result.state === 'applied' && result.zeroed === 0 && result.unmatched.length > 0
    return missed
      ? { ...result, state: 'rejected', reason: '요청한 옵션을 센터에서 찾지 못했습니다' }
      : result
  } catch (error) {
    return notSoldOut(code, 'failed', messageOf(error, '품절 처리하지 못했습니다'))
  }
}
