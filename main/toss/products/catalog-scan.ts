import { productIdFromSellerCode, sellerCode } from '../../../shared/products/seller-code'
import { type TossListedProduct, tossProductCodeFromItems } from '../../../shared/toss/products/product'
import type { Clock } from '../../base/clock'
import { CodedError } from '../../base/errors'
import type { HttpClient } from '../../base/http-client'
import type {
  CatalogProgress,
  CatalogScan,
  CatalogScanContext,
  ScannedProduct,
} from '../../market/products/catalog'
import { ListNotDueError, SpreadsheetReads, withKnownCodes } from '../../market/products/spreadsheet'
import type { MarketGovernor } from '../../market/traffic/market-governor'
import type { TossCenter } from '../center/toss-center'
import type { TossPage } from '../center/toss-page'
import type { TrackedProducts } from '../registration/tracked-products'
import { fetchTossProductExcel } from './product-export'
import { codeOfProduct, Cursors, findProduct, listProducts } from './product-requests'

/** Toss takes long series of whole products for the work of a robot, so the rest waits for the next scan. */
const TOSS_CATALOG_DETAILS_PER_TICK = 120
/** Other work on products has its turn after so many. */
const TOSS_CATALOG_DETAILS_PER_SESSION = 30
const TOSS_CATALOG_LIST_PAGES_PER_SESSION = 20

interface ScanDeps {
  clock: Pick<Clock, 'now' | 'sleep'>
  http: Pick<HttpClient, 'download'>
  center: Pick<TossCenter, 'products'>
  governor: Pick<MarketGovernor, 'yieldUnit'>
  tracked: Pick<TrackedProducts, 'inspected'>
}

type Session = <Result>(work: (page: TossPage) => Promise<Result>) => Promise<Result>
type CodeOf = (id: string) => string | undefined

/**
 * Reads all products of a Toss store: from the center's export, or from its list where that is due. The list leaves out
 * the seller's code of most products, and those are read one by one, a few with each scan.
 */
export function tossScan({ clock, http, center, governor, tracked }: ScanDeps): CatalogScan {
  const spreadsheets = new SpreadsheetReads({
    clock,
    market: 'toss',
    expected: '상품 번호 열과 상품 관리코드 열이 있는 머리글 행',
    instead: '점진 읽기로',
  })
  return async (storeId, context) => {
    const session =
      (label: string): Session =>
      (work) =>
        center.products.work(storeId, { label, priority: 'product' }, work)
    const exported = await spreadsheets.tryExcel(storeId, async () => {
      const products = await fetchTossProductExcel({ clock, http, session: session('상품 엑셀 목록') })
      return withKnownCodes(products, context.known)
    })
    const registered = registeredCodes(storeId, tracked)
    if (exported !== undefined) {
      // Products that are hidden or inspected may be missing. What we have just registered stands there all the same.
      const listed = new Set(exported.map(({ id }) => id))
      const others = [...registered].filter(([id]) => !listed.has(id))
      const rows = [...exported, ...others.map(([id, code]) => ({ id, channelNos: [id], code }))]
      return { rows, unresolved: [], additive: true }
    }
    if (context.resume === undefined && !context.listFallback) throw new ListNotDueError()
    const codeOf = (id: string) => context.known.get(id) ?? registered.get(id)
    return new ListScan(session('상품 목록 확인'), governor, codeOf).run(context)
  }
}

/** The seller's codes of products that were registered here and are still followed, by their ids at Toss. */
function registeredCodes(storeId: string, tracked: ScanDeps['tracked']): Map<string, string> {
  try {
    const present = tracked.inspected(storeId).filter(({ deleted }) => !deleted)
    return new Map(present.map(({ productId, tossProductId }) => [tossProductId, sellerCode(productId)]))
  } catch {
    // Toss tells them as well.
    return new Map()
  }
}

class ListScan {
  readonly #rows = new Map<string, ScannedProduct>()

  constructor(
    private readonly session: Session,
    private readonly governor: ScanDeps['governor'],
    private readonly codeOf: CodeOf,
  ) {}

  async run({ known, resume, checkpoint }: CatalogScanContext): Promise<CatalogProgress> {
    for (const row of resume?.rows ?? []) this.#rows.set(row.id, { ...row })
    if (resume === undefined) await this.#list(known)
    const pending =
      resume?.unresolved ?? [...this.#rows.values()].flatMap(({ id, code }) => (code ? [] : [id]))
    // What was registered or inspected since tells some of them.
    const unresolved = pending.filter((id) => !this.#settle(id, this.codeOf(id)))
    const progress = () => ({ rows: [...this.#rows.values()], unresolved })
    if (resume === undefined && unresolved.length > 0) checkpoint(progress())

    let left = TOSS_CATALOG_DETAILS_PER_TICK
    while (unresolved.length > 0 && left > 0) {
      const count = Math.min(left, TOSS_CATALOG_DETAILS_PER_SESSION)
      try {
        await this.session((page) => this.#readCodes(page, unresolved, count))
      } finally {
        checkpoint(progress())
      }
      left -= count
      if (unresolved.length > 0 && left > 0) await this.governor.yieldUnit()
    }
    return progress()
  }

  async #readCodes(page: TossPage, unresolved: string[], count: number) {
    for (let read = 0; read < count; read++) {
      const [id] = unresolved
      if (id === undefined) return
      this.#settle(id, (await codeOfProduct(page, id)) ?? '')
      unresolved.shift()
    }
  }

  /** Keeps the row when its code is one of ours. Returns false while the code is unknown. */
  #settle(id: string, code: string | undefined): boolean {
    if (code === undefined) return false
    const row = this.#rows.get(id)
    if (row !== undefined && productIdFromSellerCode(code) !== undefined) row.code = code
    else this.#rows.delete(id)
    return true
  }

  /** What is missing from the list is taken for deleted, so it must be there to its end. */
  async #list(known: ReadonlyMap<string, string>) {
    const cursors = new Cursors()
    const seen = new Set<string>()
    const totals: number[] = []
    let cursor: string | undefined
    do {
      cursor = await this.session(async (page) => {
        let next = cursor
        for (let count = 0; count < TOSS_CATALOG_LIST_PAGES_PER_SESSION; count++) {
          const answer = await listProducts(page, next)
          totals.push(Number(answer.totalCount))
          for (const row of answer.items) {
            seen.add(row.productId)
            this.#take(row)
          }
          next = cursors.next(answer)
          if (next === undefined) break
        }
        return next
      })
      if (cursor !== undefined) await this.governor.yieldUnit()
    } while (cursor !== undefined)
    const expected = Math.min(...totals)
    if (!(seen.size >= expected) || (seen.size === 0 && (await this.#hasOneOf(known)))) {
      const message = `토스 상품 목록을 끝까지 읽지 못했습니다(${seen.size}/${expected})`
      throw new CodedError('TOSS_PRODUCT_LIST', message, { cls: 'upstream' })
    }
  }

  /** An empty list is no proof that a store with products has lost them all. */
  async #hasOneOf(known: ReadonlyMap<string, string>): Promise<boolean> {
    const [id] = known.keys()
    if (id === undefined) return false
    return this.session(async (page) => (await findProduct(page, id)) !== undefined)
  }

  #take({ productId, productName, productManagementCode, productItems }: TossListedProduct) {
    this.#rows.set(productId, {
      id: productId,
      channelNos: [productId],
      ...(productName && { name: productName }),
    })
    const code = productManagementCode ?? this.codeOf(productId) ?? tossProductCodeFromItems(productItems)
    this.#settle(productId, code)
  }
}
