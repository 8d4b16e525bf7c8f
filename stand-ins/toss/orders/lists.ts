import { DAY } from '../../../shared/base/time'
import type { OrderBook } from '../../orders/order-book'
import type { Site } from '../../server'
import type { Account } from '../accounts'
import { refuse, shopOf, success } from '../envelope'
import { claimRow, claimTypeOf, isTab, orderRow, receiverOf, standsIn } from './rows'

const API = '/api-public'
const LONGEST_DAYS = 31

interface HistoriesBody {
  pageType?: string
  orderSearchStatus?: string
  masking?: boolean
  startDate?: string
  endDate?: string
  pageSize?: number
  cursorDirection?: string
  cursor?: unknown
  totalCount?: unknown
  menuName?: string
}

interface ClaimsBody {
  fromRequestDate?: string
  toRequestDate?: string
  type?: string
  page?: number
  masking?: boolean
  menuName?: string
}

const claimLabels = new Map([
  ['CANCEL', '취소'],
  ['RETURN', '반품'],
  ['EXCHANGE', '교환'],
])

const invalid = (field: string) => refuse('INVALID_PARAMETER', `${field} 값을 확인해 주세요.`)

/** Returns whether a time is within the asked days, of which there must not be too many. */
function within(first: string | undefined, last: string | undefined) {
  const start = Date.parse(`${first}T00:00:00+09:00`)
  const end = Date.parse(`${last}T00:00:00+09:00`) + DAY
  if (!(start < end) || end - start > LONGEST_DAYS * DAY) throw invalid('조회 기간')
  return (time: number) => time >= start && time < end
}

/** 주문배송관리 and 취소교환반품. */
export function orderLists(api: Site<Account>, book: OrderBook) {
  api.on<HistoriesBody>(`POST ${API}/v3/shopping-order/order/histories`, (call) => {
    const { merchantId } = shopOf(call)
    const { body, time } = call
    const { orderSearchStatus: tab, pageSize = 0, cursor, totalCount, masking } = body
    if (!isTab(tab)) throw invalid('orderSearchStatus')
    if (body.pageType !== 'ORDER_MANAGEMENT' || typeof masking !== 'boolean') throw invalid('pageType')
    if (body.menuName !== `shopping-seller.주문배송관리.${tab}`) throw invalid('menuName')
    if (!(pageSize > 0 && pageSize <= 500)) throw invalid('pageSize')
    const isFirst = !('cursor' in body) && !('totalCount' in body)
    if (body.cursorDirection !== (isFirst ? 'FIRST' : 'NEXT')) throw invalid('cursorDirection')
    const isAsked = within(body.startDate, body.endDate)
    const found = book
      .of(String(merchantId))
      .filter((order) => isAsked(order.purchase.orderedAt) && standsIn(tab, order, time))
    const start = isFirst ? 0 : Number(cursor)
    if (!Number.isInteger(start) || (!isFirst && typeof totalCount !== 'number')) throw invalid('cursor')
    const end = start + pageSize
    return success({
      results: found.slice(start, end).map((order) => orderRow(order, time, masking)),
      paging: { nextCursor: end < found.length ? end : null, totalCount: found.length },
    })
  })

  api.on(`GET ${API}/v1/shopping-order/merchants/:merchantId/orderProducts/:id`, (call) => {
    const { merchantId } = shopOf(call)
    const order = book.find(String(merchantId), call.params.id)
    if (order === undefined || call.params.merchantId !== String(merchantId)) {
      throw refuse('ORDER_NOT_FOUND', '주문을 찾을 수 없습니다.')
    }
    return success({ orderProductId: Number(order.productOrderNo), deliveryInfo: receiverOf(order) })
  })

  api.on<ClaimsBody>(`POST ${API}/v1/shopping-order/orders/claims`, (call) => {
    const { merchantId } = shopOf(call)
    const { type = '', page = 0, masking, menuName } = call.body
    const label = claimLabels.get(type)
    if (label === undefined || typeof masking !== 'boolean') throw invalid('type')
    if (menuName !== `shopping-seller.취소교환반품.${label}내역.전체`) throw invalid('menuName')
    if (!Number.isInteger(page) || page < 1) throw invalid('page')
    const isAsked = within(call.body.fromRequestDate, call.body.toRequestDate)
    const found = book
      .of(String(merchantId))
      .filter((order) => claimTypeOf(order) === type && isAsked(order.claimedAt ?? 0))
    const [size, end] = [PAGE_OF_CLAIMS, page * PAGE_OF_CLAIMS]
    return success({
      claims: found
        .slice(end - size, end)
        .flatMap((order) => (order.claim ? [claimRow(order, order.claim)] : [])),
      paging: { hasNext: end < found.length, pageNumber: page },
    })
  })
}

const PAGE_OF_CLAIMS = 20
