/*
 * Takes the calls that confirm, dispatch and cancel orders, and counts how often a change was
 * requested. Each of the three actions comes as a check and as the change itself, and both use the
 * same conditions, so the change judges an order anew instead of relying on an earlier check.
 * Orders are changed in place in the shared `OrderBook`. A positive answer is no proof of a
 * change: orders with the trouble 'without-effect' pass the conditions and stay as they are.
 */
import { centerCourierCodes } from '../../../shared/orders/center-couriers'
import { type Site, json, text } from '../../server'
import { koreanDay } from '../../korean-time'
import { channelOf } from '../center-login'
import { badRequest, sends } from '../demands'
import { type Query, answerQuery } from '../graphql'
import type { Visitor } from '../sessions'
import { type Order, canBeCancelled, canBeDispatched, canBePlaced, dispatch } from '../../orders/order'
import type { OrderBook } from '../../orders/order-book'

/** Numbers of one request. The center's own pages never send one twice, and neither may we. */
function distinct(value: unknown): string[] | undefined {
  if (!Array.isArray(value) || value.length === 0) return undefined
  // Dropping what is no text or is empty makes the list shorter, and a duplicate makes the set
  // smaller. So `['1', 2]` and `['1', '1']` both give undefined: one bad entry spoils the whole
  // list.
  const numbers = value.filter((number: unknown) => typeof number === 'string' && number !== '')
  return numbers.length === value.length && new Set(numbers).size === value.length ? numbers : undefined
}

/**
 * Asked after the conditions, so that such an order is reported like a successful one.
 */
const takesEffect = ({ trouble }: Order) => trouble !== 'without-effect'

interface PlaceArguments {
  data?: { productOrderNoList: string[] }
}

/**
 * Returns the first reason that applies, or undefined if the order can be confirmed. An order that
 * is not in the store gets the same code as one in the wrong status.
 */
function placeFailure(order: Order | undefined) {
  if (!order || !canBePlaced(order)) return 'PLACE_ORDER_INVALID_PRODUCT_ORDER_STATUS'
  if (order.directContract) return 'PLACE_ORDER_LOGISTICS_DIRECT_PRODUCT_NOT_CERTIFIED'
  return order.trouble === 'refused' ? 'PLACE_ORDER_NOT_ALLOWED' : undefined
}

/** 발주확인: one call checks, another one confirms. */
function confirmation(center: Site<Visitor>, book: OrderBook) {
  // Both operations run the same code and give the same kind of answer; `placeOrderSeller` alone
  // sets `placedAt`.
  for (const operation of ['validatePlaceOrderSeller', 'placeOrderSeller'] as const) {
    center.on<Query>(`POST /o/v3/graphql ${operation}`, (call) => {
      const { accountId } = channelOf(call)
      return answerQuery(call, ({ data }: PlaceArguments) => {
        const numbers = distinct(data?.productOrderNoList)
        if (!numbers) throw new Error('주문을 선택해 주세요.')
        // Orders are judged one by one. If the second of three is refused, the first and third are
        // still confirmed, and `success` tells them apart.
        const contents = numbers.map((productOrderNo, index) => {
          const order = book.find(accountId, productOrderNo)
          const failureCode = placeFailure(order)
          const success = failureCode === undefined
          if (order && success && operation === 'placeOrderSeller' && takesEffect(order)) {
            order.placedAt = call.time
          }
          const arrivalGuaranteed = order?.arrivalGuaranteed ?? false
          return { productOrderNo, success, failureCode, arrivalGuaranteed, index }
        })
        return { contents }
      })
    })
  }
}

interface DispatchForm {
  productOrderId: string
  deliveryMethodType: string
  searchOrderStatusType: string
  deliveryCompanyCode: string
  invoicingNo: string
  dispatchYmdt: string
}

/**
 * The lines of a dispatch. Each field has a key like `dispatchForms[0].invoicingNo` of its own, the lines are counted
 * from 0, and besides them there is only what `more` names.
 */
function dispatchForms(body: Record<string, unknown>, more: Record<string, unknown>): DispatchForm[] {
  // Works on a copy because `take` deletes what it reads; the body itself keeps its keys, which
  // `executions` looks for in the recorded calls.
  const left = { ...body }
  const take = (key: string) => {
    const value = left[key]
    delete left[key]
    return value
  }
  // Compared strictly, so the JSON call has to send `true` and the form call the text 'true'.
  for (const [key, value] of Object.entries(more)) {
    if (take(key) !== value) throw badRequest(`${key} 값을 확인해 주세요.`)
  }
  const forms: DispatchForm[] = []
  while (`dispatchForms[${forms.length}].productOrderId` in left) {
    const field = (name: keyof DispatchForm) => {
      const value = take(`dispatchForms[${forms.length}].${name}`)
      if (typeof value !== 'string' || value === '') throw badRequest(`${name} 값을 확인해 주세요.`)
      return value
    }
    // The six fields are read before the push, so they share one index.
    forms.push({
      productOrderId: field('productOrderId'),
      deliveryMethodType: field('deliveryMethodType'),
      searchOrderStatusType: field('searchOrderStatusType'),
      deliveryCompanyCode: field('deliveryCompanyCode'),
      invoicingNo: field('invoicingNo'),
      dispatchYmdt: field('dispatchYmdt'),
    })
  }
  const [unknown] = Object.keys(left)
  if (unknown !== undefined) throw badRequest(`알 수 없는 항목입니다. (${unknown})`)
  // Also refuses a call without any line, and one that names an order twice.
  if (!distinct(forms.map(({ productOrderId }) => productOrderId))) throw badRequest('주문을 선택해 주세요.')
  return forms
}

/**
 * Returns the first mistake found, or undefined if the line can be sent. The state of the order is
 * judged before the fields of the form.
 */
function dispatchMistake(order: Order | undefined, form: DispatchForm, now: number) {
  if (!order) return '주문을 찾을 수 없습니다.'
  if (!canBeDispatched(order))
    return '발송처리할 수 없는 주문상태입니다. 발주확인 여부와 클레임을 확인해 주세요.'
  if (order.trouble === 'refused') return '발송처리가 제한된 주문입니다.'
  if (form.deliveryMethodType !== 'DELIVERY') return '배송방법을 확인해 주세요.'
  if (form.searchOrderStatusType !== 'DISPATCH_WAITING') return '주문상태가 변경되었습니다.'
  if (!centerCourierCodes.has(form.deliveryCompanyCode)) return '택배사를 선택해 주세요.'
  if (!/^[A-Za-z0-9-]{4,30}$/.test(form.invoicingNo)) return '송장번호를 확인해 주세요.'
  // The day has to be today's in Korea at the time of the call, written with dots: 2027-01-02
  // becomes 2027.01.02. A form filled in before midnight and sent after it is refused.
  const today = koreanDay(now).replaceAll('-', '.')
  return form.dispatchYmdt === today ? undefined : '발송일을 확인해 주세요.'
}

/** 발송처리: one call checks what can be sent, another one sends it. */
function dispatching(center: Site<Visitor>, book: OrderBook) {
  center.on('POST /o/v3/oa/delivery/dispatch2', (call) => {
    sends(call)
    const { accountId } = channelOf(call)
    const results = dispatchForms(call.body, { onlyValidation: true }).map((form) => {
      const order = book.find(accountId, form.productOrderId)
      const mistake = dispatchMistake(order, form, call.time)
      // As at the center, the number comes back as a number.
      const resultKey = Number(form.productOrderId)
      if (mistake !== undefined) return { messageType: 'ERROR', resultKey, message: mistake }
      // A warning does not hinder the dispatch, because `dispatchMistake` finds nothing wrong with
      // such an order.
      return order?.trouble === 'warned'
        ? { messageType: 'WARN', resultKey, message: '이미 사용한 송장번호입니다. 확인 후 진행해 주세요.' }
        : { messageType: 'SUCCESS', resultKey, message: '' }
    })
    // True as soon as one line can be sent. With one good and one bad line it is still true, so
    // the failures have to be read from `results`.
    const bSuccess = results.some(({ messageType }) => messageType !== 'ERROR')
    return json({ bSuccess, htReturnValue: { results } })
  })

  center.on('POST /o/sale/delivery/dispatch2', (call) => {
    sends(call, 'application/x-www-form-urlencoded')
    const { accountId } = channelOf(call)
    for (const form of dispatchForms(call.body, { onlyValidation: 'true', validationSuccess: 'true' })) {
      const order = book.find(accountId, form.productOrderId)
      // Lines that cannot be sent are passed over without a word, and the answer is the same text
      // even if nothing was dispatched. What happened shows in the orders alone.
      if (!order || dispatchMistake(order, form, call.time) !== undefined || !takesEffect(order)) continue
      dispatch(order, form.deliveryCompanyCode, form.invoicingNo, call.time)
    }
    return text('발송처리되었습니다.')
  })
}

/** 취소 승인: a call for each order checks it; the same call with `validationSuccess` approves all of them. */
function cancelApproval(center: Site<Visitor>, book: OrderBook) {
  center.on('POST /o/v3/oa/delivery/refund', (call) => {
    sends(call)
    const { accountId } = channelOf(call)
    const { productOrderIds, onlyValidation, validationSuccess } = call.body
    const approves = validationSuccess === true
    const numbers = distinct(productOrderIds)
    // A check takes exactly one order, an approval may take several.
    if (!numbers || (numbers.length > 1 && !approves)) throw badRequest('productOrderIds 값을 확인해 주세요.')
    // Required for the approval as well; `validationSuccess` is what tells the two calls apart.
    if (onlyValidation !== true) throw badRequest('onlyValidation 값을 확인해 주세요.')
    let refused = 0
    // A refused order does not stop the others. If one of three is refused in an approval, the
    // other two can still become 'CANCELING' while `bSuccess` is false, so a failed answer does
    // not mean that nothing changed.
    for (const number of numbers) {
      const order = book.find(accountId, number)
      if (!order || !canBeCancelled(order) || order.trouble === 'refused') refused += 1
      else if (approves && takesEffect(order)) order.claim = 'CANCELING'
    }
    const done = approves ? '취소 승인 처리되었습니다.' : '취소 승인할 수 있습니다.'
    const message = refused === 0 ? done : '취소 승인할 수 없는 주문상태입니다.'
    return json({ bSuccess: refused === 0, htReturnValue: { firstResultMessage: { message } } })
  })
}

export function orderActions(center: Site<Visitor>, book: OrderBook) {
  confirmation(center, book)
  dispatching(center, book)
  cancelApproval(center, book)
}

/** Number of requests that were sent to change an order, including those that failed. */
export const executions = (center: Site<Visitor>, productOrderNo: string) => ({
  confirmed: center
    .calls('POST /o/v3/graphql placeOrderSeller')
    .filter(({ body }) => body.variables?.data?.productOrderNoList?.includes(productOrderNo)).length,
  dispatched: center
    .calls('POST /o/sale/delivery/dispatch2')
    .filter(({ body }) =>
      Object.entries(body).some(
        ([key, value]) => key.endsWith('.productOrderId') && value === productOrderNo,
      ),
    ).length,
  approved: center
    .calls('POST /o/v3/oa/delivery/refund')
    .filter(({ body }) => body.validationSuccess === true && body.productOrderIds?.includes(productOrderNo))
    .length,
})
