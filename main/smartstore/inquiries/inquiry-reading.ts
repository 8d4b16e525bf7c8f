import { DAY, HOUR, koreanDay } from '../../../shared/base/time'
import type { ReadInquiry } from '../../market/market-inquiries'
import type { CenterPage } from '../center/center-page'
import { ask, customerList, productList, readDetail, recordIn, replies, rowsIn } from './inquiry-requests'
import { type CenterInquiry, type Row, answerText, inquiryOf } from './inquiry-rows'
import { InquiryFormatError } from './script-literal'

const DETAIL_MAX_AGE = DAY

/** The details of a store's open questions about orders, by id, with the list's row for which they were read. */
export type CustomerDetails = Map<string, { row: string; detail: Row; readAt: number }>

interface Span {
  from: number
  now: number
}

const koreanTime = (time: number) => new Date(time + 9 * HOUR).toISOString().slice(0, -1)

/** One reading of a store's inquiries: the open ones, or the answered ones with their answers. */
export class InquiryReading {
  /** A question that arrives meanwhile moves others to the next page, so the same one may come twice. */
  readonly #found = new Map<string, ReadInquiry<CenterInquiry>>()

  constructor(
    private readonly page: CenterPage,
    private readonly span: Span,
    private readonly answered: boolean,
  ) {}

  /** `known`: what earlier readings have found, so that a reading that was cut short goes on where it stopped. */
  async read(known: CustomerDetails): Promise<ReadInquiry<CenterInquiry>[]> {
    await this.#readProductQuestions()
    const listed = await this.#readCustomerQuestions(known)
    if (!this.answered) for (const id of known.keys()) if (!listed.has(id)) known.delete(id)
    return [...this.#found.values()]
  }

  async #readProductQuestions() {
    const { from, now } = this.span
    for (let number = 0, isLast = false; !isLast; number += 1) {
      const place = productList({
        commentType: '',
        startDate: `${koreanTime(from)}+09:00`,
        endDate: `${koreanTime(now)}+09:00`,
        keyword: '',
        page: String(number),
        range: '5',
        searchKeywordType: 'PRODUCT_NAME',
        sellerAnswer: String(this.answered),
        size: '100',
        totalCount: '0',
      })
      // oxlint-disable-next-line no-await-in-loop -- one page after another
      const { contents, totalPages, last } = recordIn(await ask(this.page, place), '상품문의 응답 형식 오류')
      const rows = rowsIn(contents, '상품문의 응답 형식 오류')
      isLast = last === true || number + 1 >= Number(totalPages)
      if (rows.length === 0 && !isLast) throw new InquiryFormatError('상품문의 페이지 응답 오류')
      for (const row of rows) {
        // oxlint-disable-next-line no-await-in-loop -- one request after another
        this.#add('product', { row, detail: {} }, this.answered ? await this.#replies(row) : undefined)
      }
    }
  }

  async #replies({ id }: Row): Promise<readonly unknown[]> {
    const answers = rowsIn(await ask(this.page, replies(id)), '답변 응답 형식 오류')
    return answers.map(({ commentContent }) => commentContent)
  }

  /** Returns all that are listed, by their ids. */
  async #readCustomerQuestions(known: CustomerDetails): Promise<ReadonlyMap<string, Row>> {
    const [fromDate, toDate] = [koreanDay(this.span.from), koreanDay(this.span.now)]
    // The details take minutes, so they follow the whole list: a question that is answered meanwhile would move another
    // one to the page before, where nobody looks again.
    const listed = new Map<string, Row>()
    for (let number = 1, isLast = false; !isLast; number += 1) {
      const form = {
        fromDate,
        toDate,
        searchStartYmdt: `${fromDate} 00:00:00`,
        searchEndYmdt: `${toDate} 23:59:59`,
        satisfaction: '',
        treatmentStatus: this.answered ? 'Y' : 'N',
        inquiryType: '',
        searchType: '',
        queryText: '',
        orderBy: '',
        orderDir: '',
        'paging.current': String(number),
      }
      // oxlint-disable-next-line no-await-in-loop -- one page after another
      const list = recordIn(await ask(this.page, customerList, { form }))
      const rows = rowsIn(list.htReturnValue, '고객문의 응답 형식 오류')
      const [total, perPage] = [Number(list.totalCount), Number(list.rowsPerPage)]
      if (list.bSuccess !== true || !Number.isFinite(total) || !(perPage > 0)) {
        throw new InquiryFormatError('고객문의 응답 형식 오류')
      }
      isLast = number * perPage >= total
      if (rows.length === 0 && !isLast) throw new InquiryFormatError('고객문의 페이지 응답 오류')
      for (const row of rows) listed.set(String(row.id), row)
    }
    for (const row of listed.values()) {
      // oxlint-disable-next-line no-await-in-loop -- one request after another
      const detail = await (this.answered ? readDetail(this.page, row.id) : this.#detail(row, known))
      this.#add('customer', { row, detail }, this.answered ? [detail.commentContent] : undefined)
    }
    return listed
  }

  async #detail(row: Row, known: CustomerDetails): Promise<Row> {
    const { now } = this.span
    const id = String(row.id)
    const text = JSON.stringify(row)
    const last = known.get(id)
    if (last?.row === text && now - last.readAt < DETAIL_MAX_AGE) return last.detail
    const detail = await readDetail(this.page, row.id)
    known.set(id, { row: text, detail, readAt: now })
    return detail
  }

  #add(source: 'product' | 'customer', origin: CenterInquiry, answers?: readonly unknown[]) {
    const inquiry = inquiryOf(this.page.store, source, origin, this.span.now)
    if (answers !== undefined) inquiry.answer = answerText(answers) || undefined
    this.#found.set(inquiry.key, { inquiry, origin })
  }
}
