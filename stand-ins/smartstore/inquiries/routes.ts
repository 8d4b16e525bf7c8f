/*
 * Serves the buyers' questions of the selected store: those on products as JSON, those about
 * orders as script literals. Handlers check the form of a call, take the store from
 * `channelOf(call)` and then read or change the shared `Questions`, so an answer posted here shows
 * in the next list. The two halves refuse differently: a bad product answer is thrown as a bad
 * request, while a bad customer answer comes back as a literal with `bSuccess: false`. Customer
 * questions take one answer, product questions may get more.
 */
import { DAY } from '../../../shared/base/time'
import { type Call, type Site, json, text } from '../../server'
import { dottedTime, koreanDay, koreanTimestamp } from '../../korean-time'
import { channelOf } from '../center-login'
import { badRequest, holds, sends } from '../demands'
import { orderRow } from '../orders/rows'
import type { Visitor } from '../sessions'
import type { Question, Questions } from './question'
import { scriptLiteral } from './script-literal'

/**
 * Fixed here and sent along as `rowsPerPage`; in the product list the caller chooses the size.
 */
const CUSTOMER_PAGE = 10
const LONGEST_ANSWER = 1000

interface Demands {
  /** What the body must be. */
  type?: 'json' | 'x-www-form-urlencoded'
  /** Names that must be there, also if they are empty. */
  fields?: readonly string[]
}

/** Returns the fields of the query or the body, and refuses a call that the center's own pages would never send. */
function wellAsked(call: Call<Visitor>, { type, fields = [] }: Demands) {
  // Without a type the fields are those of the query, and no content type is asked for.
  if (type !== undefined) sends(call, `application/${type}`)
  const given: Record<string, unknown> = type === undefined ? call.query : call.body
  holds(given, Object.fromEntries(fields.map((name) => [name, undefined])))
  return given
}

/**
 * What both kinds of rows say about the order behind a question. Its names are spread into the
 * rows, so a new one here appears in both lists.
 */
const about = ({ order, title }: Question) => {
  const { productName, productOptionContents, productNo, orderNo, productOrderNo } = orderRow(order)
  return { productName, productOption: productOptionContents, productNo, orderNo, productOrderNo, title }
}

/**
 * The row of the product list and also the measure for an answer: the POST handler compares fields
 * of the call with this row, so a changed value here changes which answers are accepted. The
 * buyer's ID is cut to four characters, `abcdefg` becoming `abcd****`.
 */
const productRow = (question: Question) => {
  const { productNo, ...rest } = about(question)
  return {
    id: question.id,
    regDate: koreanTimestamp(question.askedAt),
    maskedWriterId: `${question.order.purchase.buyer.id.slice(0, 4)}****`,
    ...rest,
    productNo,
    productUrl: `https://smartstore.naver.com/main/products/${String(productNo)}`,
    imageUrl: null,
    commentContent: question.content,
    secret: question.secret,
    contentsName: 'PRODUCT',
    contentsObjectId: productNo,
    commentType: 'PRODUCT_QNA',
    storeType: 'STOREFARM',
  }
}

/**
 * These have to be in the query even where the handler does not use them, such as `keyword` and
 * `totalCount`.
 */
const listFields = [
  'commentType',
  'startDate',
  'endDate',
  'keyword',
  'page',
  'range',
  'searchKeywordType',
  'sellerAnswer',
  'size',
  'totalCount',
]

/** 상품문의, in JSON; its pages count from 0. */
function productQuestions(center: Site<Visitor>, questions: Questions) {
  center.on('GET /api/v3/contents/comments/pages', (call) => {
    wellAsked(call, { fields: listFields })
    const { sellerAnswer, startDate = '', endDate = '' } = call.query
    const [page, size] = [Number(call.query.page), Number(call.query.size)]
    // Both ends need a time and the Korean offset: `2027-01-02T00:00:00.000+09:00` passes, the
    // same moment written with `Z` does not.
    if (![startDate, endDate].every((date) => /T[\d:.]+\+09:00$/.test(date))) throw badRequest('no date')
    // The size is tested in the negated form so that NaN, from a missing or unreadable number, is
    // refused as well.
    if (!Number.isInteger(page) || page < 0 || !(size > 0 && size <= 100)) throw badRequest('no such page')
    if (sellerAnswer !== 'true' && sellerAnswer !== 'false') throw badRequest('sellerAnswer is no boolean')
    const found = questions
      .of(channelOf(call).accountId, 'product', sellerAnswer === 'true')
      .filter(({ askedAt }) => askedAt >= Date.parse(startDate) && askedAt <= Date.parse(endDate))
    // 45 questions at size 20 make 3 pages, and page 2 holds the final 5 and is the last. With
    // nothing found there are 0 pages, and page 0 counts as the last.
    const totalPages = Math.ceil(found.length / size)
    return json({
      contents: found.slice(page * size, (page + 1) * size).map(productRow),
      totalPages,
      last: page + 1 >= totalPages,
    })
  })

  // An unknown ID gives an empty list, just like a question without answers.
  center.on('GET /api/v3/contents/comments/:id/replies', (call) => {
    const question = questions.find(channelOf(call).accountId, 'product', call.params.id)
    return json(question?.answers.map(({ id, content }) => ({ id, commentContent: content })) ?? [])
  })

  center.on('POST /api/v3/contents/comments', (call) => {
    wellAsked(call, { type: 'json' })
    const { parentCommentSeq, parentCommentId, commentContent, level } = call.body
    const question = questions.find(channelOf(call).accountId, 'product', parentCommentSeq)
    const row: Record<string, unknown> = question ? productRow(question) : {}
    // An answer has to repeat these values from the row of the list. They are compared strictly,
    // so `secret` as the text 'true' would be refused.
    const copied = ['contentsName', 'contentsObjectId', 'commentType', 'secret', 'storeType', 'productNo']
    if (
      !question ||
      !isAnswer(commentContent) ||
      level !== 1 ||
      String(parentCommentId) !== String(question.id) ||
      copied.some((name) => call.body[name] !== row[name])
    ) {
      throw badRequest('답변을 등록할 수 없는 문의입니다.')
    }
    const { id, content } = questions.reply(question, commentContent)
    return json({ id, commentContent: content, parentCommentSeq })
  })
}

/**
 * The length is taken before trimming: 1000 letters and a space are refused, although `reply`
 * would store just the 1000.
 */
const isAnswer = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= LONGEST_ANSWER

const searchFields = [
  'fromDate',
  'toDate',
  'searchStartYmdt',
  'searchEndYmdt',
  'satisfaction',
  'treatmentStatus',
  'inquiryType',
  'searchType',
  'queryText',
  'orderBy',
  'orderDir',
  'paging.current',
]
/**
 * The dots belong to the names: `id.inquiryNo` is one flat key of the form, not a member of an
 * object `id`.
 */
const answerFields = [
  'id.inquiryNo',
  'id.inquiryCommentNo',
  'alarmType',
  'inquiryAnswerTempleteType',
  'inquiryAnswerTempleteNo',
  'content',
]

/** 고객문의, as script literals instead of JSON; its pages count from 1. */
function customerQuestions(center: Site<Visitor>, questions: Questions) {
  const literal = (value: unknown) => text(scriptLiteral(value))
  const form = 'x-www-form-urlencoded'

  center.on<Record<string, string>>('POST /u/customerInquiry/list', (call) => {
    wellAsked(call, { type: form, fields: searchFields })
    const { fromDate = '', toDate = '', searchStartYmdt, searchEndYmdt, treatmentStatus = '' } = call.body
    // Both days count: from 2027-01-01 to 2027-01-31 is 30 days apart plus 1, so 31. A reversed
    // period gives 0 or less and an unreadable date NaN; the negated test below refuses both.
    const days = (Date.parse(toDate) - Date.parse(fromDate)) / DAY + 1
    if (!(days > 0 && days <= 183)) throw badRequest('조회 기간은 최대 6개월입니다.')
    // The period is sent twice, as days and as times, and the two have to agree to the character.
    if (searchStartYmdt !== `${fromDate} 00:00:00` || searchEndYmdt !== `${toDate} 23:59:59`) {
      throw badRequest('조회 기간을 확인해 주세요.')
    }
    const page = Number(call.body['paging.current'])
    if (!Number.isInteger(page) || page < 1 || !['N', 'Y'].includes(treatmentStatus)) {
      throw badRequest('조회 조건을 확인해 주세요.')
    }
    // Days are compared as text, which follows the calendar as long as both sides are written like
    // 2027-01-02.
    const found = questions
      .of(channelOf(call).accountId, 'customer', treatmentStatus === 'Y')
      .filter(({ askedAt }) => koreanDay(askedAt) >= fromDate && koreanDay(askedAt) <= toDate)
    // Page 1 starts at 0 and page 3 at 20. A page past the end gives no rows, but `totalCount`
    // still counts everything found.
    const start = (page - 1) * CUSTOMER_PAGE
    return literal({
      bSuccess: true,
      htReturnValue: found.slice(start, start + CUSTOMER_PAGE).map((question) => ({
        id: question.id,
        regDate: dottedTime(question.askedAt),
        inquiryCategory: question.category,
        inquiryMemberId: question.order.purchase.buyer.id,
        ...about(question),
      })),
      totalCount: found.length,
      rowsPerPage: CUSTOMER_PAGE,
    })
  })

  center.on('POST /u/customerInquiry/inquiryComment/:id', (call) => {
    wellAsked(call, { type: form })
    const question = questions.find(channelOf(call).accountId, 'customer', call.params.id)
    if (!question) return literal({ bSuccess: false, htReturnValue: { message: '문의를 찾을 수 없습니다.' } })
    // The first answer is the whole answer, because `commentAction` refuses a question that has
    // one. Without an answer both comment fields are null.
    const [answer] = question.answers
    return literal({
      bSuccess: true,
      htReturnValue: {
        memberId: question.order.purchase.buyer.id,
        inquiryContent: question.content,
        productName: question.order.goods.name,
        alarmType: 'SMS',
        commentId: answer?.id ?? null,
        commentContent: answer?.content ?? null,
      },
    })
  })

  center.on<Record<string, string>>('POST /u/customerInquiry/commentAction', (call) => {
    wellAsked(call, { type: form, fields: answerFields })
    const { content, alarmType, inquiryAnswerTempleteType, inquiryAnswerTempleteNo } = call.body
    const question = questions.find(channelOf(call).accountId, 'customer', call.body['id.inquiryNo'])
    const isWhole =
      alarmType === 'SMS' &&
      inquiryAnswerTempleteType === 'NONE_SELECTED' &&
      inquiryAnswerTempleteNo === 'NONE_SELECTED'
    // A second answer is refused here, so sending the same form again reports a failure and leaves
    // the first answer as it is.
    if (!question || question.answers.length > 0 || !isAnswer(content) || !isWhole) {
      return literal({ bSuccess: false, htReturnValue: { message: '답변을 등록할 수 없는 문의입니다.' } })
    }
    questions.reply(question, content)
    return literal({ bSuccess: true, htReturnValue: { message: '답변이 등록되었습니다.' } })
  })
}

export function inquiryRoutes(center: Site<Visitor>, questions: Questions) {
  productQuestions(center, questions)
  customerQuestions(center, questions)
}
