import { randomUUID } from 'node:crypto'
import { type Site, text } from '../../server'
import { workbook } from '../../workbook'
import type { Account } from '../accounts'
import { refuse, success } from '../envelope'
import { FILES } from '../hosts'
import type { Product } from './product'
import type { ProductBook } from './product-book'
import { merchantOf } from './routes'

const EXECUTIONS = '/api-public/v1/shopping-internal/excel-list-downloads/:type/executions'
const HEAD = ['상품ID', '옵션ID', '상품명', '옵션명', '상품관리코드', '옵션관리코드']

interface Execution {
  merchantId: string
  readyAt: number
  key: string
  file: Uint8Array
}

const rowsOf = ({ id, form, items }: Product) =>
  items.map(({ productItemId, itemManagementCode, salesOptions }) => [
    id,
    productItemId,
    form.productName,
    salesOptions.map(({ salesOptionValue }) => salesOptionValue.value).join('/'),
    form.productManagementCode,
    itemManagementCode,
  ])

/** Writes all products of a shop into a file, which then lies on a host of its own. */
export class ProductExports {
  /** How long it takes to write a file. */
  jobMs = 0
  /** How many products are left out at the end of the next files. */
  cutOff = 0
  /** The next files have a title above the names of their columns, and say that their cells begin below. */
  hasTitle = false
  readonly #executions = new Map<string, Execution>()

  constructor(private readonly book: ProductBook) {}

  routes(api: Site<Account>, files: Site) {
    const answer = (id: string, { readyAt, key }: Execution, now: number) =>
      success({
        executionId: id,
        ...(now < readyAt
          ? { status: 'REQUESTED', fileUrl: null }
          : { status: 'COMPLETED', fileUrl: `${FILES}/exports/${id}.xlsx?signature=${key}` }),
        estimatedProcessingMinutes: 1,
      })

    api.on(`POST ${EXECUTIONS}`, async (call) => {
      const merchantId = merchantOf(call)
      if (call.params.type !== 'ITEM') throw refuse('INVALID_PARAMETER', 'type')
      const products = this.book.of(merchantId, call.time)
      const rows = products.slice(0, products.length - this.cutOff).flatMap(rowsOf)
      const file = this.hasTitle
        ? await workbook('Sheet1', [['토스쇼핑 상품'], HEAD, ...rows], { range: 'A5:F9999' })
        : await workbook('Sheet1', [HEAD, ...rows])
      const id = String(this.#executions.size + 1)
      const execution = { merchantId, readyAt: call.time + this.jobMs, key: randomUUID(), file }
      this.#executions.set(id, execution)
      return answer(id, execution, call.time)
    })
    api.on(`GET ${EXECUTIONS}/:id`, (call) => {
      const execution = this.#executions.get(call.params.id ?? '')
      if (execution?.merchantId !== merchantOf(call)) throw refuse('NOT_FOUND', '파일이 없습니다.', 404)
      return answer(call.params.id ?? '', execution, call.time)
    })
    files.on('GET /exports/:name', ({ params, query, cookies }) => {
      const execution = this.#executions.get(params.name?.replace('.xlsx', '') ?? '')
      const isAllowed = execution?.key === query.signature && Object.keys(cookies).length === 0
      if (!execution || !isAllowed) return text('AccessDenied', 403)
      return { status: 200, headers: { 'content-type': 'application/octet-stream' }, body: execution.file }
    })
  }
}
