import {
  type ClaimStatus,
  type Order,
  agreeToCancel,
  canBeCancelled,
  canBeDispatched,
  canBePlaced,
  dispatch,
} from '../../orders/order'
import type { OrderBook } from '../../orders/order-book'
import type { Call, Site } from '../../server'
import type { Account } from '../accounts'
import { refuse, shopOf, success } from '../envelope'
import { couriers } from './couriers'
import { claimIdOf } from './rows'

const API = '/api-public'

/** The center's own pages never send a number twice, and neither may we. */
function distinct(value: unknown): number[] {
  const numbers = Array.isArray(value) ? value.filter((one): one is number => Number.isSafeInteger(one)) : []
  if (!Array.isArray(value) || numbers.length === 0 || new Set(numbers).size !== value.length) {
    throw refuse('INVALID_PARAMETER', '처리할 주문을 선택해 주세요.')
  }
  return numbers
}

const ordersOf = (call: Call<Account>, book: OrderBook) => book.of(String(shopOf(call).merchantId))

/** For requests in which the shop names itself once more. */
function ordersOfNamed(call: Call<Account>, book: OrderBook) {
  if (call.body.merchantId !== shopOf(call).merchantId) {
    throw refuse('FORBIDDEN_MERCHANT', '이 상점에 대한 권한이 없습니다.', 403)
  }
  return ordersOf(call, book)
}

const takesEffect = ({ trouble }: Order) => trouble !== 'without-effect'

interface Step {
  canBeTaken: (order: Order) => boolean
  take: (order: Order) => void
}

const claimSteps: Readonly<Record<string, Step>> = {
  'cancel/approve-request': {
    canBeTaken: canBeCancelled,
    take: agreeToCancel,
  },
  'return/approve-request': move('RETURN_REQUEST', 'COLLECTING'),
  'return/collection': move('COLLECTING', 'COLLECT_DONE'),
  'exchange/approve-request': move('EXCHANGE_REQUEST', 'EXCHANGE_COLLECTING'),
  'exchange/collection': move('EXCHANGE_COLLECTING', 'EXCHANGE_COLLECTED'),
}

function move(from: ClaimStatus, to: ClaimStatus): Step {
  return {
    canBeTaken: ({ claim }) => claim === from,
    take(order) {
      order.claim = to
    },
  }
}

/** What the seller does with orders and claims. */
export function orderActions(api: Site<Account>, book: OrderBook) {
  api.on(`PUT ${API}/v3/shopping-order/order/status-update`, (call) => {
    const orders = ordersOfNamed(call, book)
    const numbers = distinct(call.body.orderProductIds)
    if (call.body.status !== '상품준비중') throw refuse('INVALID_PARAMETER', '변경할 상태를 확인해 주세요.')
    const failures = numbers.flatMap((orderProductId) => {
      const order = orders.find((other) => other.productOrderNo === String(orderProductId))
      if (order === undefined || !canBePlaced(order) || order.trouble === 'refused') {
        return [{ orderProductId, failReason: '발주확인할 수 없는 주문상태입니다.' }]
      }
      if (takesEffect(order)) order.placedAt = call.time
      return []
    })
    return success({ failures, totalCount: numbers.length })
  })

  api.on(`GET ${API}/v1/shopping-order/delivery-companies`, (call) => {
    shopOf(call)
    return success(couriers)
  })

  api.on(`PUT ${API}/v3/shopping-order/order/shipping-number`, (call) => {
    const { orderProductId, deliveryCompany, shippingTrackingNumber } = call.body
    const order = ordersOfNamed(call, book).find((other) => Number(other.productOrderNo) === orderProductId)
    const courier = couriers.find(({ name }) => name === deliveryCompany)
    if (courier === undefined) throw refuse('INVALID_COURIER', '택배사를 선택해 주세요.')
    if (typeof shippingTrackingNumber !== 'string' || !/^\d{9,}$/.test(shippingTrackingNumber)) {
      throw refuse('INVALID_TRACKING_NUMBER', '송장번호를 확인해 주세요.')
    }
    if (order === undefined || !canBeDispatched(order) || order.trouble === 'refused') {
      throw refuse('INVALID_STATUS', '송장을 등록할 수 없는 주문상태입니다.')
    }
    if (takesEffect(order)) dispatch(order, courier.code, shippingTrackingNumber, call.time)
    return success(null)
  })

  api.on(`POST ${API}/v3/shopping-order/orders/claims/:type/:step`, (call) => {
    const step = claimSteps[`${call.params.type}/${call.params.step}`]
    if (step === undefined) throw refuse('NOT_FOUND', '지원하지 않는 처리입니다.', 404)
    const orders = ordersOf(call, book)
    const outcomes = distinct(call.body.claimIds).map((claimId) => {
      const order = orders.find((other) => claimIdOf(other) === claimId)
      if (order === undefined || !step.canBeTaken(order) || order.trouble === 'refused') {
        const failReason = '처리할 수 없는 클레임 단계입니다.'
        return { claimId, failure: { claimId, failureDetail: { claimId }, failReason } }
      }
      if (takesEffect(order)) step.take(order)
      return { claimId }
    })
    return success({
      succeededClaimIds: outcomes.filter(({ failure }) => !failure).map(({ claimId }) => claimId),
      failures: outcomes.flatMap(({ failure }) => failure ?? []),
    })
  })
}
