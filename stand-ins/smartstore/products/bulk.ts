/*
 * Changes the status or stock of many products as a job that takes time. A PATCH checks the
 * products and stores a job for the account; the products change only later, when a request finds
 * the job due. No timer is involved: #settle does the work, called when progress is asked for,
 * when another job is started, or through settleAll before products are shown.
 */
import { isRecord } from '../../../shared/base/checks'
import { type Site, json, text } from '../../server'
import { channelOf } from '../center-login'
import { badRequest, holds, sends } from '../demands'
import type { Visitor } from '../sessions'
import { type CenterProduct, followStock, statusOf } from './product'
import type { ProductBook } from './product-book'
import { fromScreen } from './screens'

/**
 * The change is kept as a function and runs only when the job is due. Refusals, in contrast, are
 * settled at the start.
 */
interface Job {
  startedAt: number
  products: CenterProduct[]
  /** Products that the center does not change, with its reason. */
  refused: Map<CenterProduct, string>
  change: (product: CenterProduct) => void
  /**
   * Missing while the job runs; it is never set to false.
   */
  done?: true
}

/** Changes to many products at once. Each store has one such job at a time. */
export class BulkChanges {
  /** How long a job takes. With Infinity none ends, until this is changed. */
  jobMs = 30
  /** The price of a product that the center moves along with its stock, as it sometimes does. */
  strayPrice: number | undefined
  /**
   * By account. A finished job stays here so that its result can still be asked for, until the
   * next one replaces it.
   */
  readonly #jobs = new Map<string, Job>()

  constructor(private readonly book: ProductBook) {}

  routes(center: Site<Visitor>) {
    const SCREEN = 'main.product.origin-list'
    const PATH = '/api/products/bulk-update'

    center.on(`PATCH ${PATH}?_action=updateProductStatusType`, (call) => {
      sends(call)
      fromScreen(call, SCREEN)
      const { accountId } = channelOf(call)
      const { productStatusType } = call.body
      const wanted = productStatusType === 'DELETE' || productStatusType === 'SUSPENSION'
      if (!wanted) throw badRequest('productStatusType 값을 확인해 주세요.')
      holds(call.body, { productBulkUpdateType: productStatusType })
      const products = this.#products(accountId, call.body.productNos)
      return json({
        data: {
          status: this.#start(accountId, products, call.time, ({ form }) => {
            // Runs when the job is carried out, so the product keeps its old status until then.
            form.product.statusType = productStatusType
          }),
        },
      })
    })

    center.on(`GET ${PATH}?_action=getBulkUpdateProgressResult`, (call) => {
      const { accountId } = channelOf(call)
      // Has to come before the job is read, or a job that is due would still be reported as
      // running.
      this.#settle(accountId, call.time)
      const job = this.#jobs.get(accountId)
      // An account that has not started a job gets an empty text, not JSON.
      if (!job) return text('')
      // Refusals are known from the start, but both results stay empty until the job is done.
      const successful = job.products.filter((product) => !job.refused.has(product))
      const messages = [...job.refused].map(([{ id }, message]) => [id, { message }] as const)
      return json({
        completed: job.done === true,
        errorMessage: null,
        productBulkUpdateResultVO: {
          successIds: job.done ? successful.map(({ id }) => id) : [],
          resultMessage: job.done ? Object.fromEntries(messages) : {},
        },
      })
    })

    center.on<unknown>(`POST ${PATH}?_action=bulkUpdateForm&productBulkUpdateDisplayType=STOCK`, (call) => {
      sends(call)
      fromScreen(call, SCREEN)
      // The body is the list of numbers itself. All of them are checked, but the form shows the
      // price of the first product only.
      const [product] = this.#products(channelOf(call).accountId, call.body)
      if (!product) throw badRequest('상품을 찾을 수 없습니다.')
      return json({ product: { stockQuantity: 0, salePrice: product.form.product.salePrice } })
    })

    center.on(`PATCH ${PATH}`, (call) => {
      sends(call)
      fromScreen(call, SCREEN)
      const { accountId } = channelOf(call)
      holds(call.body, { productBulkUpdateType: 'STOCK', savedTemplate: undefined })
      const form = call.body.product
      if (!isRecord(form) || typeof form.stockQuantity !== 'number') throw badRequest('재고를 입력해 주세요.')
      // It wants its own form back, not the stock alone.
      if (form.salePrice === undefined) throw badRequest('재고 일괄 변경 양식을 확인해 주세요.')
      const { stockQuantity } = form
      const products = this.#products(accountId, call.body.productNos)
      // Products with options are refused one by one; the others in the same request are still
      // changed.
      const refuse = ({ form: { product } }: CenterProduct) =>
        product.detailAttribute.optionInfo.optionUsable
          ? '옵션 상품은 재고를 일괄 변경할 수 없습니다.'
          : undefined
      const status = this.#start(
        accountId,
        products,
        call.time,
        (product) => {
          product.form.product.stockQuantity = stockQuantity
          // Read when the job is carried out, so setting strayPrice after the start still takes
          // effect.
          if (this.strayPrice !== undefined) product.form.product.salePrice = this.strayPrice
          // Comes after the new stock is in place, because it is given nothing but the product.
          followStock(product)
        },
        refuse,
      )
      return json({ data: { status } })
    })
  }

  /** Each number once, as the center's own screen sends them. */
  #products(accountId: string, productNos: unknown): CenterProduct[] {
    // Accepts 1 to 500 numbers.
    if (!Array.isArray(productNos) || productNos.length === 0 || productNos.length > 500) {
      throw badRequest('상품을 선택해 주세요.')
    }
    // A set drops repeats: [5, 5] leaves one element out of two and is refused.
    if (productNos.some((no) => typeof no !== 'number') || new Set(productNos).size < productNos.length) {
      throw badRequest('productNos 값을 확인해 주세요.')
    }
    // One foreign number refuses the whole request, before any job is stored.
    const own = new Set<unknown>(this.book.of(accountId).map(({ id }) => id))
    if (productNos.some((no) => !own.has(no))) throw badRequest('이 스토어의 상품이 아닙니다.')
    // Deleted ones are passed over.
    const products = productNos.map((no) => this.book.find(accountId, no))
    // The result can be shorter than the request, even empty.
    return products.filter((product) => product !== undefined)
  }

  #start(
    accountId: string,
    products: CenterProduct[],
    now: number,
    change: Job['change'],
    refuse: (product: CenterProduct) => string | undefined = () => undefined,
  ): string {
    // Finishes a job that is due first; otherwise it would block the new one although its time is
    // over.
    this.#settle(accountId, now)
    // Only a job that exists and is not done stands in the way. It is left untouched and the new
    // request is dropped.
    if (this.#jobs.get(accountId)?.done === undefined && this.#jobs.has(accountId)) return 'ALREADY_PROGRESS'
    const refused = new Map<CenterProduct, string>()
    for (const product of products) {
      // The product's own trouble goes before the rule of the particular change.
      const reason = product.trouble === 'refused' ? '변경이 제한된 상품입니다.' : refuse(product)
      if (reason !== undefined) refused.set(product, reason)
    }
    this.#jobs.set(accountId, { startedAt: now, products, refused, change })
    // Also the answer when every product was refused; the reasons appear in the progress result.
    return 'STARTED'
  }

  /** Carries out what is due. Lists show it from then on. */
  #settle(accountId: string, now: number) {
    const job = this.#jobs.get(accountId)
    // With a start at 1000 and jobMs 30, a call at 1029 does nothing and one at 1030 carries the
    // job out. The present jobMs counts, so changing it affects running jobs too.
    if (!job || job.done || job.startedAt + this.jobMs > now) return
    for (const product of job.products) {
      // The status is looked at now, so a product deleted since the start is left alone.
      if (!job.refused.has(product) && statusOf(product) !== 'DELETE') job.change(product)
    }
    // Keeps later calls from applying the change again over newer edits.
    job.done = true
  }

  /** Call it before products are shown. */
  readonly settleAll = (now: number) => {
    for (const accountId of this.#jobs.keys()) this.#settle(accountId, now)
  }
}
