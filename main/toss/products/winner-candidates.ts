import { jsonIn } from '../../../shared/base/json'
import { recordOf } from '../../../shared/base/checks'
import { MINUTE, SECOND } from '../../../shared/base/time'
import { optionalText, textOf } from '../../../shared/orders/reading/values'
import { normalizeProductCode } from '../../../shared/products/seller-code'
import {
  calculateWinnerTarget,
  deliveryFeeOf,
  extractTossOptionCode,
  formatTossOptionName,
  isItemWinnerEnabled,
  isWinnerCandidate,
  sortWinnerCandidates,
  type TossPriceItem,
} from '../../../shared/toss/products/price'
import type { TossProductDetail } from '../../../shared/toss/products/product'
import type { Clock } from '../../base/clock'
import { CodedError, messageOf } from '../../base/errors'
import type { HttpClient } from '../../base/http-client'
import type { RegisteredProducts } from '../../market/products/catalog'
import type {
  ListWinnerCandidates,
  WinnerCandidate,
  WinnerList,
} from '../../market/products/winner-candidates'
import type { MarketGovernor } from '../../market/traffic/market-governor'
import type { TossCenter } from '../center/toss-center'
import type { TossPage } from '../center/toss-page'
import { FEATURE_TOGGLES } from '../hosts'
import { getProduct } from './product-requests'

const SCAN_LIMIT = 300
const ACCEPT_BATCH = 20
/** Toss takes long series of whole products for the work of a robot. */
const DETAIL_LIMIT = 30
const LIST_PAGE_LIMIT = 20
const PAGE_SIZE = 500
const DETAIL_TTL_MS = 30 * MINUTE

interface WinnerDeps {
  clock: Pick<Clock, 'now'>
  http: Pick<HttpClient, 'send'>
  governor: Pick<MarketGovernor, 'pace' | 'observe'>
  center: Pick<TossCenter, 'products'>
  catalog: Pick<RegisteredProducts, 'productIds'>
}

/** What the list of prices does not tell of a product. */
interface WinnerDetail {
  at: number
  /** The supplier's code; undefined for products that were not registered from its list. */
  productCode?: string
  isSingle: boolean
  deliveryFee: number
  items: ReadonlyMap<string, { itemManagementCode: string; name?: string }>
}

type Candidate = TossPriceItem & NonNullable<ReturnType<typeof calculateWinnerTarget>> & { itemId: number }

/** Lists items that would win at Toss with a lower price. What a question has read helps the next one to get further. */
export function tossWinnerCandidates(deps: WinnerDeps): ListWinnerCandidates {
  const details = new Map<string, WinnerDetail>()
  return (storeId, limit, accept) =>
    deps.center.products.work(storeId, { label: '위너가 후보 조회', priority: 'product' }, (page) =>
      new WinnerWalk(deps, { page, storeId, details, limit, accept }).run(),
    )
}

interface WalkOptions {
  page: TossPage
  storeId: string
  details: Map<string, WinnerDetail>
  limit: number
  accept: Parameters<ListWinnerCandidates>[2]
}

class WinnerWalk {
  readonly #accepted: WinnerCandidate[] = []
  readonly #failed = new Set<number>()
  #scanned = 0
  #reads = 0
  #isSpent = false

  constructor(
    private readonly deps: WinnerDeps,
    private readonly options: WalkOptions,
  ) {}

  async run(): Promise<WinnerList> {
    const { clock } = this.deps
    const { details, limit } = this.options
    const { isOn, note: switchNote } = await this.#itemWinner()
    const { rows, isOurs, cutAt } = await this.#list(isOn)
    const targets = rows.filter(isOurs).flatMap((row): Candidate[] => {
      const target = isWinnerCandidate(row, isOn) ? calculateWinnerTarget(row, isOn) : undefined
      return target ? [{ ...row, ...target, itemId: row.id }] : []
    })
    for (const [key, { at }] of details) if (clock.now() - at > DETAIL_TTL_MS) details.delete(key)
    await this.#walk(sortWinnerCandidates(targets))

    const isShort = this.#accepted.length < limit
    const notes = [
      switchNote,
      isShort && this.#scanned >= SCAN_LIMIT && `격차율이 작은 우리 상품 ${SCAN_LIMIT}개까지만 확인했습니다`,
      isShort &&
        this.#isSpent &&
        `상품 상세 조회를 한 번에 ${DETAIL_LIMIT}건까지만 해서 일부만 확인했습니다. 같은 요청을 다시 하면 이어서 확인합니다`,
      cutAt !== undefined &&
        `가격관리 목록을 ${cutAt}쪽(${rows.length}개)까지만 읽어, 격차율이 가장 작은 순서가 아닐 수 있고 total은 읽은 범위의 수입니다`,
    ]
    const note = notes.filter(Boolean).join(' · ')
    return {
      itemWinnerEnabled: isOn,
      total: rows.filter((row) => isWinnerCandidate(row, isOn)).length,
      scanned: this.#scanned,
      candidates: this.#accepted,
      ...(note && { note }),
      ...((cutAt !== undefined || (isShort && this.#isSpent)) && { truncated: true }),
    }
  }

  /** Whether Toss gives this shop a winner price for each item, which a public file of the center says. */
  async #itemWinner(): Promise<{ isOn: boolean; note?: string }> {
    const { governor, http } = this.deps
    try {
      await governor.pace('toss')
      const { status, text } = await http.send(FEATURE_TOGGLES, { timeoutMs: 5 * SECOND })
      governor.observe('toss', status, '')
      if (status < 200 || status > 299) {
        return { isOn: false, note: `기능 플래그 확인 실패 (HTTP ${status}): 기본값(꺼짐) 사용` }
      }
      const toggles = jsonIn(text)
      if (toggles === undefined) throw new Error('JSON 아님')
      return { isOn: isItemWinnerEnabled(toggles, this.options.page.merchantId) }
    } catch (error) {
      return { isOn: false, note: `기능 플래그 확인 실패: ${messageOf(error)} (기본값 꺼짐 사용)` }
    }
  }

  /** `cutAt`: after how many pages it stopped although there are more. */
  async #list(hasItemWinner: boolean) {
    const { page, storeId, limit } = this.options
    const own = this.deps.catalog.productIds(storeId)
    const isOurs = ({ productId }: TossPriceItem) => own?.has(String(productId)) ?? true
    const enough = Math.max(limit * 50, 1000)
    const rows: TossPriceItem[] = []
    let pool = 0
    for (let index = 0; ; index++) {
      const search = new URLSearchParams({
        page: String(index),
        pageSize: String(PAGE_SIZE),
        searchType: hasItemWinner ? 'NOT_ITEM_WINNER' : 'NOT_WINNER',
      })
      const answer = await page.call(`/v3/shopping-internal/price-management/items?${search}`)
      const { items, paging } = recordOf(answer)
      if (!Array.isArray(items)) {
        throw new CodedError('TOSS_PRICE_LIST', '토스 가격관리 목록 응답을 읽지 못했습니다.', {
          cls: 'drift',
        })
      }
      const read = items.map(priceItem)
      rows.push(...read)
      pool += read.filter((row) => isOurs(row) && isWinnerCandidate(row, hasItemWinner)).length
      if (recordOf(paging).hasNextPage !== true || items.length === 0) {
        return { rows, isOurs, cutAt: undefined }
      }
      if (index + 1 >= LIST_PAGE_LIMIT || pool >= enough) return { rows, isOurs, cutAt: index + 1 }
    }
  }

  async #walk(targets: readonly Candidate[]) {
    const { limit } = this.options
    let batch: WinnerCandidate[] = []
    for (const target of targets) {
      if (this.#accepted.length >= limit || this.#scanned >= SCAN_LIMIT) break
      if (this.#failed.has(target.productId)) continue
      const detail = await this.#detailOf(target.productId)
      if (this.#isSpent) break
      if (detail?.productCode === undefined) continue
      this.#scanned += 1
      batch.push(candidateOf(target, detail, detail.productCode))
      if (batch.length < Math.min(ACCEPT_BATCH, limit - this.#accepted.length)) continue
      await this.#offer(batch)
      batch = []
    }
    await this.#offer(batch)
  }

  async #offer(batch: readonly WinnerCandidate[]) {
    if (batch.length === 0) return
    const { page, accept, limit } = this.options
    const verdicts = await page.meanwhile(accept(batch))
    for (const [index, candidate] of batch.entries()) {
      if (verdicts[index] && this.#accepted.length < limit) this.#accepted.push(candidate)
    }
  }

  /** Undefined when the product can't be read now. */
  async #detailOf(productId: number): Promise<WinnerDetail | undefined> {
    const { page, storeId, details } = this.options
    const key = `${storeId}:${productId}`
    const known = details.get(key)
    if (known !== undefined) return known
    if (this.#reads >= DETAIL_LIMIT) {
      this.#isSpent = true
      return undefined
    }
    this.#reads += 1
    try {
      const detail = winnerDetail(await getProduct(page, String(productId)), this.deps.clock.now())
      details.set(key, detail)
      return detail
    } catch {
      this.#failed.add(productId)
      return undefined
    }
  }
}

function priceItem(row: unknown): TossPriceItem {
  const { id, productId, productName, name, salePrice, finalPrice, ...more } = recordOf(row)
  return {
    id: Number(id),
    productId: Number(productId),
    productName: textOf(productName),
    name: optionalText(name),
    salePrice: Number(salePrice),
    finalPrice: Number(finalPrice),
    recommendedPrice: priceIn(more.recommendedPrice),
    itemWinnerPrice: priceIn(more.itemWinnerPrice),
    isWinnerItem: more.isWinnerItem === true,
    deliveryFeeType: optionalText(more.deliveryFeeType),
    deliveryCost: priceIn(more.deliveryCost),
  }
}

/** Toss writes some prices as texts. */
function priceIn(value: unknown): number | undefined {
  const text = textOf(value).trim()
  const price = Number(text)
  return text !== '' && Number.isFinite(price) ? price : undefined
}

const winnerDetail = (detail: TossProductDetail, at: number): WinnerDetail => ({
  at,
  productCode: normalizeProductCode(detail.productInfo.productManagementCode),
  isSingle: detail.items.length <= 1,
  deliveryFee: deliveryFeeOf(detail),
  items: new Map(
    detail.items.map((item) => {
      const { productItemId, itemManagementCode } = item
      return [productItemId, { itemManagementCode, name: formatTossOptionName(item) }]
    }),
  ),
})

function candidateOf(target: Candidate, detail: WinnerDetail, productCode: string): WinnerCandidate {
  const { itemId, productId, productName, salePrice, finalPrice, deliveryFeeType, deliveryCost } = target
  const item = detail.items.get(String(itemId))
  const optionCode = item && extractTossOptionCode(item.itemManagementCode, productCode, detail.isSingle)
  return {
    itemId,
    productId,
    productCode,
    ...(optionCode !== undefined && { optionCode }),
    productName,
    optionName: target.name ?? item?.name ?? '',
    salePrice,
    deliveryFee: deliveryFeeType === 'FREE' ? 0 : (deliveryCost ?? detail.deliveryFee),
    finalPrice,
    winnerFinalPrice: target.winnerFinalPrice,
    targetSalePrice: target.targetSalePrice,
    decrease: target.decrease,
    decreaseRate: target.decreaseRate,
  }
}
