/*
 * Runs export jobs, one per store, from the request to the CSV download. A POST stores a token and
 * the wanted statuses, each PATCH poll moves the job on by comparing the call's time with the
 * stored times, and the download builds the text from the book at that moment. No timer runs, so a
 * job ends only when it is polled, and a client has to poll until COMPLETE before it can download.
 * The job stays in place until a DELETE or a new POST for the same store.
 */
import { randomUUID } from 'node:crypto'
import { SECOND } from '../../../shared/base/time'
import { type Site, json, text } from '../../server'
import { channelOf } from '../center-login'
import { badRequest, holds, sends } from '../demands'
import type { Visitor } from '../sessions'
import { type CenterProduct, stockOf, statusOf } from './product'
import type { ProductBook } from './product-book'
import { fromScreen } from './screens'

interface Job {
  token: string
  startedAt: number
  askedAt: number
  /**
   * Unset while the job runs. It is assigned with ??= alone, so the first outcome stays: a job
   * that has failed can't complete later.
   */
  ended?: 'FAIL' | 'COMPLETE'
  /** The file has only products in these. */
  statuses: ReadonlySet<unknown>
}

/** Whoever does not ask for this long no longer wants the file. */
const PATIENCE = 10 * SECOND

/** Columns that the file has beside those that we read. */
const MORE_COLUMNS = Array.from({ length: 98 }, (_, index) => `항목${index + 1}`)
/**
 * The order has to match what line writes: six known values, price and stock make 8 columns, and
 * REST fills the other 98.
 */
const HEAD = [
  '그룹상품번호',
  '상품번호(스마트스토어)',
  '판매자상품코드',
  '카테고리',
  '상품명',
  '판매상태',
  '판매가',
  '재고수량',
  ...MORE_COLUMNS,
]
/**
 * The test for 7 comes first: index 21 divides by both 7 and 3 and gets the text of 7, index 3
 * gets N, and index 1 stays empty.
 */
const REST = MORE_COLUMNS.map((_, index) => (index % 7 === 0 ? '설정안함' : index % 3 === 0 ? 'N' : '')).join(
  ',',
)

/**
 * Quotes only where a comma, quote or line break would split the row; a"b becomes "a""b".
 */
const quoted = (value: string) => (/[",\r\n]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value)

const line = (product: CenterProduct) => {
  const { channelNo, code, category, form } = product
  const { name, salePrice } = form.product
  const known = ['', channelNo, quoted(code), quoted(category), quoted(name), statusOf(product)]
  return `${[...known, salePrice, stockOf(form)].join(',')},${REST}`
}

/** The file as the center writes it. */
const productFile = (products: readonly CenterProduct[]): string =>
  `\uFEFF${[HEAD.join(','), ...products.map(line)].join('\r\n')}\r\n`

/** 상품 조회/수정, 엑셀다운: writes all products of a store into a file. Each store has one such job at a time. */
export class ProductExports {
  /** How long it takes to write a file. */
  jobMs = 50
  readonly #jobs = new Map<string, Job>()

  constructor(private readonly book: ProductBook) {}

  routes(center: Site<Visitor>) {
    const SCREEN = 'main.product.origin-list'
    const HEALTH = '/api/v2/products/async-download/health'
    const jobOf = (accountId: string, token: unknown) => {
      const job = this.#jobs.get(accountId)
      // A new POST replaces the store's job, so an older token fails here just as a missing job
      // does.
      if (job === undefined || job.token !== token) throw badRequest('token 값을 확인해 주세요.')
      return job
    }

    center.on('POST /api/products-for-excel/list/download-excel-async', (call) => {
      sends(call)
      fromScreen(call, SCREEN)
      holds(call.body, { searchKeyword: '', searchPeriodType: 'PROD_REG_DAY', viewData: undefined })
      const { productStatusTypes, channelServiceTypes } = call.body
      if (!Array.isArray(productStatusTypes) || !Array.isArray(channelServiceTypes)) {
        throw badRequest('검색 조건을 확인해 주세요.')
      }
      const token = randomUUID()
      const statuses = new Set<unknown>(productStatusTypes)
      const { time } = call
      this.#jobs.set(channelOf(call).accountId, { token, startedAt: time, askedAt: time, statuses })
      return json({ token })
    })

    center.on(`PATCH ${HEALTH}`, (call) => {
      sends(call)
      fromScreen(call, SCREEN)
      const job = jobOf(channelOf(call).accountId, call.body.token)
      // The gap has to be measured before askedAt is overwritten, and before the check for
      // completion: a poll 11 seconds after the last one gets FAIL even if the writing time has
      // long passed. A gap of exactly 10 seconds still counts as patient.
      if (call.time - job.askedAt > PATIENCE) job.ended ??= 'FAIL'
      job.askedAt = call.time
      if (call.time - job.startedAt >= this.jobMs) job.ended ??= 'COMPLETE'
      return json({ type: job.ended ?? 'PROCESSING', progress: job.ended ? 100 : 50, progressMax: 100 })
    })

    center.on(`DELETE ${HEALTH}`, (call) => {
      fromScreen(call, SCREEN)
      const { accountId } = channelOf(call)
      jobOf(accountId, call.query.token)
      this.#jobs.delete(accountId)
      return json({})
    })

    center.on('POST /api/v2/products/async-download/download', (call) => {
      sends(call, 'application/x-www-form-urlencoded')
      const { accountId } = channelOf(call)
      const job = jobOf(accountId, JSON.parse(String(call.body.data)))
      if (job.ended !== 'COMPLETE') throw badRequest('파일이 준비되지 않았습니다.')
      // The statuses date from the POST, the products from now. An empty set lets no product
      // through and leaves only the header row, unlike the list search, where it means all
      // statuses.
      const products = this.book.of(accountId).filter((product) => job.statuses.has(statusOf(product)))
      return text(productFile(products), 200, 'text/csv; charset=utf-8')
    })
  }
}
