/*
 * Lists a seller's orders and changes them on request. Each handler finds the seller through
 * `sellerOf`, and `placed` numbers that seller's orders so that order number and place together
 * name one. The lists filter these by state and cut out a page by date; the actions check the
 * request's form, look each line up again and change the order in the shared `OrderBook`, so the
 * next list shows the result. A malformed request is refused as a whole, but a line that doesn't
 * fit its order is passed over.
 */
import { DAY } from '../../shared/base/time'
import { st11Couriers } from '../../shared/st11/couriers'
import {
  agreeToCancel,
  canBeCancelled,
  canBeDispatched,
  canBePlaced,
  dispatch,
  type Order,
} from '../orders/order'
import type { OrderBook } from '../orders/order-book'
import { type Call, json, Refusal, type Site, text } from '../server'
import {
  cancelList,
  cancelNo,
  cancelRow,
  deliveryNo,
  deliveryRow,
  type Placed,
  statusCode,
} from './order-rows'
import { sellerOf, type Visitor } from './sessions'

/**
 * Makes the refusal without throwing it. Callers write `throw failed(...)`, which lets TypeScript
 * see that the code after it isn't reached.
 */
const failed = (message: string) => new Refusal(text(message, 500))

/** How many keys the office's own screen sends. A shorter query fails. */
const DELIVERY_KEYS = 27

/**
 * Numbers the orders of each purchase from 1 in the order of the book: orders of purchases A, A, B
 * get 1, 2, 1. This must run over all the seller's orders before any filter, or an order's number
 * would change with the list it is shown in.
 */
function placed(book: OrderBook, sellerNo: string): Placed[] {
  const counts = new Map<string, number>()
  return book.of(sellerNo).map((order) => {
    const { orderNo } = order.purchase
    const seq = (counts.get(orderNo) ?? 0) + 1
    counts.set(orderNo, seq)
    return { order, seq }
  })
}

/** When a day such as `20260105` begins in Korea. */
const startOf = (day: string) => Date.parse(`${day.replace(/^(....)(..)/, '$1-$2-')}T00:00:00+09:00`)

/** One page of what was ordered in the days from `shDateFrom` to `shDateTo`. */
function pageOf(found: readonly Placed[], search: Record<string, unknown>) {
  const { shDateFrom: from, shDateTo: to, start, limit } = search
  // `start` isn't checked here, but `limit` must be 100, the same size that the slice below uses.
  if (!/^\d{8}$/.test(String(from)) || !/^\d{8}$/.test(String(to)) || Number(limit) !== 100) {
    throw failed('조회 조건을 확인해 주세요.')
  }
  // The last day counts in full, since a day is added to its beginning and the end is exclusive.
  // From `20260105` to `20260105` covers the 24 hours from midnight in Korea.
  const [begin, end] = [startOf(String(from)), startOf(String(to)) + DAY]
  const inTime = found.filter(
    ({ order: { purchase } }) => purchase.orderedAt >= begin && purchase.orderedAt < end,
  )
  // `start` is the index of a row, not a page number: 100 gives the second page. `totalCount` is
  // taken before the cut, so a client can tell from it how many pages to ask for.
  return { rows: inTime.slice(Number(start), Number(start) + 100), totalCount: inTime.length }
}

export function orderLists({ office, apis }: Record<'office' | 'apis', Site<Visitor>>, book: OrderBook) {
  office.on('GET /escrow/OrderingLogisticsAction.tmall', (call) => {
    const { sellerNo } = sellerOf(call)
    const { query } = call
    // `method` is itself one of the counted keys.
    if (Object.keys(query).length !== DELIVERY_KEYS || query.method !== 'getOrderLogisticsList') {
      throw failed('시스템 오류가 발생했습니다.')
    }
    // Orders whose `statusCode` is undefined, such as cancelled ones, match no code that a query
    // can name.
    const wanted = placed(book, sellerNo).filter(({ order }) => statusCode(order) === query.shProductStat)
    const { rows, totalCount } = pageOf(wanted, query)
    return json({ orderingLogistics: rows.map(deliveryRow), totalCount })
  })

  office.on(
    'POST /escrow/OrderCancelManageList2nd.tmall?method=getSellAjaxList&ver=2nd&listType=cancel',
    (call) => {
      const { sellerNo } = sellerOf(call)
      const wanted = placed(book, sellerNo).filter(({ order }) => cancelList(order) === call.body.key)
      const { rows, totalCount } = pageOf(wanted, call.body)
      return json({ dataList: rows.map(cancelRow), totalCount })
    },
  )

  apis.on('GET /my11st/seller/claim/counts', (call) => {
    const { sellerNo } = sellerOf(call)
    // Counts over the whole book of the seller, without the limit of dates that the lists have.
    const count = (claim: string) => book.of(sellerNo).filter((order) => order.claim === claim).length
    return json({
      claimReturnRequestCount: count('RETURN_REQUEST'),
      claimChangeRequestCount: count('EXCHANGE_REQUEST'),
    })
  })
}

/**
 * An order with any other `trouble` stays as it is when an action names it, and the action raises
 * no error for it. A caller learns of it by reading the lists again.
 */
const takesEffect = ({ trouble }: Order) => trouble === undefined || trouble === 'warned'

/** The lines that a request names, each with what the office must be told again of it. */
function linesIn(call: Call<Visitor>, fields: readonly string[]): Record<string, string>[] {
  if (call.headers['x-requested-with'] !== 'XMLHttpRequest') throw failed('잘못된 접근입니다.')
  const lines: unknown = JSON.parse(String(call.body.data))
  // Comparing the joined keys checks the names and their order at once, so a line with the right
  // fields in another order is refused. Each value must be text, numbers included.
  const isLine = (line: unknown): line is Record<string, string> =>
    typeof line === 'object' &&
    line !== null &&
    Object.keys(line).join(' ') === fields.join(' ') &&
    Object.values(line).every((value) => typeof value === 'string')
  if (!Array.isArray(lines) || lines.length === 0 || !lines.every(isLine)) {
    throw failed('요청 항목을 확인해 주세요.')
  }
  return lines
}

/**
 * The names of the whole form in the order in which they must arrive, as the approval handler
 * compares them joined with spaces.
 */
const APPROVAL_FIELDS =
  'data listType pagePerSize currentPageNo ordPrdCnSeq ordNoList ordPrdSeqList ordPrdCnSeqList ' +
  'searchFlag shBuyerText shDateFrom shDateTo'

export function orderActions(office: Site<Visitor>, book: OrderBook) {
  // Looks among the orders of the logged-in seller, so another seller's order is simply not found.
  // `seq` is compared as text because the lines carry text: `"2"` matches place 2.
  const find = (call: Call<Visitor>, orderNo: unknown, seq: unknown) =>
    placed(book, sellerOf(call).sellerNo).find(
      ({ order, seq: own }) => order.purchase.orderNo === orderNo && String(own) === seq,
    )?.order

  const confirmFields = ['ordNo', 'ordPrdSeq', 'addPrdYn', 'addPrdNo', 'isAbrdSellerYn', 'dlvNo']
  office.on('POST /escrow/OrderCancelManage.tmall?method=setOrderConfirmProcesss', (call) => {
    // All lines are checked before the first order changes. Those that don't fit drop out, and the
    // message counts the ones that are left; with none left, `success` is false.
    const orders = linesIn(call, confirmFields).flatMap(({ ordNo, ordPrdSeq, dlvNo }) => {
      const order = find(call, ordNo, ordPrdSeq)
      return order && canBePlaced(order) && deliveryNo(order) === dlvNo && takesEffect(order) ? [order] : []
    })
    for (const order of orders) order.placedAt = call.time
    const msg = `전체 ${orders.length}건이 정상적으로 발주확인 처리되었습니다.`
    return json({ success: orders.length > 0, msg: orders.length > 0 ? msg : '발주확인할 주문이 없습니다.' })
  })

  // Split and flattened into one list of 15 names, whose order matters to `linesIn`.
  const invoiceFields = [
    'DLV_NO DLV_MTHD_CD DLV_ETPRS_NM ORD_NO ORD_PRD_SEQ INVC_NO ORD_QTY PRD_NO',
    'ADD_PRD_NO BSN_DEAL_CLF GBL_ITG_MEM_NO PART_DLV_YN INVC_ADD_GROUP_YN DLV_QTY INVC_ADD_DATA',
  ].flatMap((names) => names.split(' '))
  office.on('POST /escrow/shipping/getInvoiceList.tmall?method=insertSendFinishProcess', (call) => {
    for (const line of linesIn(call, invoiceFields)) {
      const { DLV_ETPRS_NM: courier = '', INVC_NO: invoiceNo = '' } = line
      const order = find(call, line.ORD_NO, line.ORD_PRD_SEQ)
      // The line must repeat what `deliveryRow` showed of the order: parcel, product and the full
      // quantity as text. For an order of 3 pieces `"3"` fits and `"2"` doesn't.
      const fits =
        order &&
        canBeDispatched(order) &&
        takesEffect(order) &&
        deliveryNo(order) === line.DLV_NO &&
        order.goods.productNo === line.PRD_NO &&
        String(order.quantity) === line.ORD_QTY
      if (fits && st11Couriers.includes(courier) && /^\d+$/.test(invoiceNo)) {
        dispatch(order, courier, invoiceNo, call.time)
      }
    }
    // The same answer comes whether or not any line was dispatched. Whether an order changed shows
    // in the delivery list.
    return json({ result: 'SUCCESS' })
  })

  office.on('POST /escrow/OrderCancelManageList2nd.tmall?method=orderCancelRequestManage', (call) => {
    // The one line read here holds three parallel lists as text, not one order per line.
    const [lists] = linesIn(call, ['ordPrdCnSeqList', 'ordNoList', 'ordPrdSeqList'])
    if (Object.keys(call.body).join(' ') !== APPROVAL_FIELDS || call.body.listType !== 'cancel') {
      throw failed('요청 항목을 확인해 주세요.')
    }
    const valuesOf = (list: string) => {
      // The same list stands in `data` and in the form itself, and both must agree. `"12,34,"`
      // becomes `12` and `34`; without the comma at the end the request is refused, and so is an
      // empty list.
      const text = lists?.[list]
      // The office's script ends each value with a comma, and cuts off the last one.
      if (text !== call.body[list] || !text?.endsWith(',')) throw failed('요청 항목을 확인해 주세요.')
      return text.slice(0, -1).split(',')
    }
    const [orderNos, seqs, cancelNos] = ['ordNoList', 'ordPrdSeqList', 'ordPrdCnSeqList'].map(valuesOf)
    // The lists belong together by index: the first order number goes with the first place and the
    // first cancellation number. An entry that doesn't match is skipped, and the rest go on.
    for (const [index, orderNo] of (orderNos ?? []).entries()) {
      const order = find(call, orderNo, seqs?.[index])
      if (!order || !canBeCancelled(order) || cancelNo(order) !== cancelNos?.[index]) continue
      if (!takesEffect(order)) continue
      agreeToCancel(order)
    }
    return json({ result: 'SUCCESS' })
  })
}

/** Number of requests that were sent to change an order, including those that failed. */
export const executions = (office: Site<Visitor>, orderNo: string) => {
  // Searches the raw `data` for a quoted value that begins with the number. The closing quote is
  // left out because in an approval a comma follows the number, as in `"12,`.
  const count = (route: string) =>
    office.calls(route).filter(({ body }) => String(body.data).includes(`"${orderNo}`)).length
  return {
    confirmed: count('POST /escrow/OrderCancelManage.tmall?method=setOrderConfirmProcesss'),
    dispatched: count('POST /escrow/shipping/getInvoiceList.tmall?method=insertSendFinishProcess'),
    approved: count('POST /escrow/OrderCancelManageList2nd.tmall?method=orderCancelRequestManage'),
  }
}
