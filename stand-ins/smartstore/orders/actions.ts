import { centerCourierCodes } from '../../../shared/orders/center-couriers'
import { type Site, json, text } from '../../server'
import { koreanDay } from '../../korean-time'
import { channelOf } from '../center-login'
import { type Query, askedFields, refusedQuery, selected } from '../graphql'
import type { Visitor } from '../sessions'
import { canBeCancelled, canBeDispatched, canBePlaced, dispatch } from './order'
import type { OrderBook } from './order-book'

interface PlaceVariables {
  data?: { productOrderNoList?: unknown }
  [operator: `X_OPERATOR_${string}`]: unknown
}

const placeFields = new Set(['arrivalGuaranteed', 'failureCode', 'index', 'productOrderNo', 'success'])
const operator = ['TYPE', 'ID', 'DISPLAY_ID', 'DISPLAY_NAME', 'IP_ADDRESS'] as const

/** 발주확인: one call checks, another one confirms. */
function confirmation(center: Site<Visitor>, book: OrderBook) {
  for (const operation of ['validatePlaceOrderSeller', 'placeOrderSeller'] as const) {
    center.on<Query<PlaceVariables>>(`POST /o/v3/graphql ${operation}`, (call) => {
      const { accountId } = channelOf(call)
      const { variables } = call.body
      const fields = askedFields(call.body, 'PlaceOrderResponseContent', placeFields)
      const missing = operator.find((name) => typeof variables[`X_OPERATOR_${name}`] !== 'string')
      if (missing) {
        throw refusedQuery(`Variable "$X_OPERATOR_${missing}" of required type "String!" was not provided.`)
      }
      const numbers = variables.data?.productOrderNoList
      if (!Array.isArray(numbers)) throw refusedQuery('Variable "$data" got invalid value.')
      const contents = numbers.map((productOrderNo: unknown, index) => {
        const order = book.find(accountId, productOrderNo)
        let failureCode: string | undefined
        if (!order || !canBePlaced(order)) failureCode = 'PLACE_ORDER_INVALID_PRODUCT_ORDER_STATUS'
        else if (order.directContract) {
          failureCode = 'PLACE_ORDER_LOGISTICS_DIRECT_PRODUCT_NOT_CERTIFIED'
        } else if (operation === 'placeOrderSeller') order.placedAt = call.time
        const success = failureCode === undefined
        const arrivalGuaranteed = order?.arrivalGuaranteed ?? false
        return selected({ productOrderNo, success, failureCode, arrivalGuaranteed, index }, fields)
      })
      return json({ data: { result: { contents } } })
    })
  }
}

type Fields = Record<string, unknown>

/** The lines of a dispatch, from keys like `dispatchForms[0].invoicingNo`. */
function dispatchForms(body: Fields): Fields[] {
  const forms: Fields[] = []
  for (const [key, value] of Object.entries(body)) {
    const [, index, name] = /^dispatchForms\[(\d+)\]\.(\w+)$/.exec(key) ?? []
    if (index !== undefined && name !== undefined) (forms[Number(index)] ??= {})[name] = value
  }
  return forms.filter(Boolean)
}

/** 발송처리: one call checks what can be sent, another one sends it. */
function dispatching(center: Site<Visitor>, book: OrderBook) {
  const mistake = (accountId: string, form: Fields, now: number) => {
    const order = book.find(accountId, form.productOrderId)
    if (!order) return '주문을 찾을 수 없습니다.'
    if (!canBeDispatched(order))
      return '발송처리할 수 없는 주문상태입니다. 발주확인 여부와 클레임을 확인해 주세요.'
    if (form.deliveryMethodType !== 'DELIVERY') return '배송방법을 확인해 주세요.'
    if (form.searchOrderStatusType !== 'DISPATCH_WAITING') return '주문상태가 변경되었습니다.'
    if (!centerCourierCodes.has(String(form.deliveryCompanyCode))) return '택배사를 선택해 주세요.'
    if (!/^[A-Za-z0-9-]{4,30}$/.test(String(form.invoicingNo))) return '송장번호를 확인해 주세요.'
    const today = koreanDay(now).replaceAll('-', '.')
    return form.dispatchYmdt === today ? undefined : '발송일을 확인해 주세요.'
  }

  center.on('POST /o/v3/oa/delivery/dispatch2', (call) => {
    const { accountId } = channelOf(call)
    const results = dispatchForms(call.body).map((form) => {
      const message = mistake(accountId, form, call.time)
      return {
        messageType: message === undefined ? 'SUCCESS' : 'ERROR',
        resultKey: form.productOrderId,
        message: message ?? '',
      }
    })
    const bSuccess = results.some(({ messageType }) => messageType !== 'ERROR')
    return json({ bSuccess, htReturnValue: { results } })
  })

  center.on('POST /o/sale/delivery/dispatch2', (call) => {
    const { accountId } = channelOf(call)
    if (call.body.validationSuccess !== 'true') return text('검증이 필요합니다.')
    for (const form of dispatchForms(call.body)) {
      const order = book.find(accountId, form.productOrderId)
      if (!order || mistake(accountId, form, call.time) !== undefined) continue
      dispatch(order, String(form.deliveryCompanyCode), String(form.invoicingNo), call.time)
    }
    return text('발송처리되었습니다.')
  })
}

/** 취소 승인: the same call checks, or approves with `validationSuccess`. */
function cancelApproval(center: Site<Visitor>, book: OrderBook) {
  center.on('POST /o/v3/oa/delivery/refund', (call) => {
    const { accountId } = channelOf(call)
    const { productOrderIds, validationSuccess } = call.body
    const orders = (Array.isArray(productOrderIds) ? productOrderIds : []).map((id: unknown) =>
      book.find(accountId, id),
    )
    const bSuccess = orders.length > 0 && orders.every((order) => order && canBeCancelled(order))
    if (bSuccess && validationSuccess === true) {
      for (const order of orders) if (order) order.claim = 'CANCELING'
    }
    const message = bSuccess ? '취소 승인 처리되었습니다.' : '취소 승인할 수 없는 주문상태입니다.'
    return json({ bSuccess, htReturnValue: { firstResultMessage: { message } } })
  })
}

export function orderActions(center: Site<Visitor>, book: OrderBook) {
  confirmation(center, book)
  dispatching(center, book)
  cancelApproval(center, book)
}

/** Number of requests to send an order and to approve its cancellation, including those that failed. */
export const executions = (center: Site<Visitor>, productOrderNo: string) => ({
  dispatched: center
    .calls('POST /o/sale/delivery/dispatch2')
    .filter(({ body }) => dispatchForms(body).some((form) => form.productOrderId === productOrderNo)).length,
  approved: center
    .calls('POST /o/v3/oa/delivery/refund')
    .filter(({ body }) => body.validationSuccess === true && body.productOrderIds.includes(productOrderNo))
    .length,
})
