import { type Site, json, text } from '../../server'
import { dottedTime, koreanDay, koreanTimestamp } from '../../korean-time'
import { channelOf } from '../center-login'
import { orderRow } from '../orders/rows'
import type { Visitor } from '../sessions'
import type { Question, Questions } from './question'
import { scriptLiteral } from './script-literal'

const CUSTOMER_PAGE = 10

const about = ({ order, title }: Question) => {
  const { productName, productOptionContents, productNo, orderNo, productOrderNo } = orderRow(order)
  return { productName, productOption: productOptionContents, productNo, orderNo, productOrderNo, title }
}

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

/** 상품문의, in JSON; its pages count from 0. */
function productQuestions(center: Site<Visitor>, questions: Questions) {
  center.on('GET /api/v3/contents/comments/pages', (call) => {
    const { accountId } = channelOf(call)
    const { sellerAnswer, page, size, startDate, endDate } = call.query
    const found = questions
      .of(accountId, 'product', sellerAnswer === 'true')
      .filter(({ askedAt }) => askedAt >= Date.parse(startDate ?? '') && askedAt <= Date.parse(endDate ?? ''))
    const start = Number(page) * Number(size)
    const totalPages = Math.ceil(found.length / Number(size))
    return json({
      contents: found.slice(start, start + Number(size)).map(productRow),
      totalPages,
      last: Number(page) + 1 >= totalPages,
    })
  })

  center.on('GET /api/v3/contents/comments/:id/replies', (call) => {
    const question = questions.find(channelOf(call).accountId, 'product', call.params.id)
    return json(question?.answer ? [{ id: question.answer.id, commentContent: question.answer.content }] : [])
  })

  center.on('POST /api/v3/contents/comments', (call) => {
    const { parentCommentSeq, parentCommentId, commentContent, level } = call.body
    const question = questions.find(channelOf(call).accountId, 'product', parentCommentSeq)
    const row: Record<string, unknown> = question ? productRow(question) : {}
    const copied = ['contentsName', 'contentsObjectId', 'commentType', 'secret', 'storeType', 'productNo']
    if (
      !question ||
      typeof commentContent !== 'string' ||
      level !== 1 ||
      String(parentCommentId) !== String(question.id) ||
      copied.some((name) => call.body[name] !== row[name])
    ) {
      return json({ code: 'BAD_REQUEST', message: '답변을 등록할 수 없는 문의입니다.' }, 400)
    }
    const { id, content } = questions.reply(question, commentContent)
    return json({ id, commentContent: content, parentCommentSeq })
  })
}

/** 고객문의, as script literals instead of JSON; its pages count from 1. */
function customerQuestions(center: Site<Visitor>, questions: Questions) {
  const literal = (value: unknown) => text(scriptLiteral(value))

  center.on<Record<string, string>>('POST /u/customerInquiry/list', (call) => {
    const { fromDate = '', toDate = '', treatmentStatus } = call.body
    const found = questions
      .of(channelOf(call).accountId, 'customer', treatmentStatus === 'Y')
      .filter(({ askedAt }) => koreanDay(askedAt) >= fromDate && koreanDay(askedAt) <= toDate)
    const start = (Number(call.body['paging.current']) - 1) * CUSTOMER_PAGE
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
    const question = questions.find(channelOf(call).accountId, 'customer', call.params.id)
    if (!question) return literal({ bSuccess: false, htReturnValue: { message: '문의를 찾을 수 없습니다.' } })
    return literal({
      bSuccess: true,
      htReturnValue: {
        memberId: question.order.purchase.buyer.id,
        inquiryContent: question.content,
        productName: question.order.goods.name,
        alarmType: 'SMS',
        commentId: question.answer?.id ?? null,
        commentContent: question.answer?.content ?? null,
      },
    })
  })

  center.on<Record<string, string>>('POST /u/customerInquiry/commentAction', (call) => {
    const question = questions.find(channelOf(call).accountId, 'customer', call.body['id.inquiryNo'])
    if (!question || question.answer || !call.body.content) {
      return literal({ bSuccess: false, htReturnValue: { message: '답변을 등록할 수 없는 문의입니다.' } })
    }
    questions.reply(question, call.body.content)
    return literal({ bSuccess: true, htReturnValue: { message: '답변이 등록되었습니다.' } })
  })
}

export function inquiryRoutes(center: Site<Visitor>, questions: Questions) {
  productQuestions(center, questions)
  customerQuestions(center, questions)
}
