import { DAY } from '../../shared/base/time'
import { centerCouriers } from '../../shared/orders/center-couriers'
import { dottedTime } from '../korean-time'
import type { Order } from '../orders/order'

/** `2026/11/12 10:20:30` */
const slashed = (time: number) => dottedTime(time).replaceAll('.', '/')
const slashedDay = (time: number) => slashed(time).slice(0, 10)
const won = (amount: number) => amount.toLocaleString('en-US')

/** What 11번가 keeps of each sale. */
const FEE = 0.12

const statusNames = { '202': '결제완료', '301': '배송준비중', '401': '배송중', '501': '배송완료' } as const
type StatusCode = keyof typeof statusNames

/** Undefined for orders that the delivery list doesn't show. */
export function statusCode(order: Order): StatusCode | undefined {
  const { status, claim, placedAt } = order
  if (status === 'CANCELED' || claim === 'CANCELING') return undefined
  if (status === 'PAYED') return placedAt === undefined ? '202' : '301'
  if (status === 'DELIVERING') return '401'
  // Those that the buyer has accepted for good, too.
  return status === 'DELIVERED' || status === 'PURCHASE_DECIDED' ? '501' : undefined
}

/** The list of cancellations in which an order stands. */
export function cancelList({ claim, status }: Order): '01' | '02' | undefined {
  if (claim === 'CANCEL_REQUEST') return '01'
  return status === 'CANCELED' || claim === 'CANCELING' || claim === 'CANCEL_DONE' ? '02' : undefined
}

/** An order with its place in its purchase, which together with the order number names it. */
export interface Placed {
  order: Order
  seq: number
}

/** Colour and size, each with its name. */
const optionOf = ({ option, quantity }: Order) =>
  option === null ? '' : `${option.replace(': ', ':')}-${quantity}개`

export function deliveryRow({ order, seq }: Placed) {
  const { purchase, goods, quantity } = order
  const { buyer } = purchase
  const amount = goods.price * quantity
  const code = statusCode(order)
  return {
    ORD_NO: Number(purchase.orderNo),
    ORD_PRD_SEQ: seq,
    ORD_PRD_STAT: code,
    ORD_PRD_STAT_NM: code && statusNames[code],
    ORD_DT: slashed(purchase.orderedAt),
    ORD_STL_END_DT: slashed(order.paidAt ?? purchase.orderedAt),
    PLCODR_CNF_DT: order.placedAt === undefined ? null : slashed(order.placedAt),
    SNDPLNDDDAY: slashedDay(order.dueAt ?? purchase.orderedAt + 3 * DAY),
    ORDER_AMT: won(amount),
    SELLER_DSC_PRC: '0',
    SEL_FEE_RT: won(Math.round(amount * FEE)),
    REAL_LST_DLV_CST: won(purchase.deliveryFee),
    PRD_NM: goods.name,
    PRD_NO: goods.productNo,
    OPT_NM: optionOf(order),
    ORD_QTY: String(quantity),
    SELLER_PRD_CD: goods.code,
    ORD_NM: buyer.name,
    RCVR_NM: buyer.name,
    RCVR_PRTBL_NO: buyer.phone,
    RCVR_TLPHN: '',
    RCVR_MAIL_NO: buyer.place.zip,
    RCVR_BASE_ADDR: `${buyer.place.road}  ${buyer.door}`,
    ORD_DLV_REQ_CONT: purchase.memo,
    DLV_NO: deliveryNo(order),
    DLV_ETPRS_NM:
      centerCouriers.find(({ code: known }) => known === order.courierCode)?.name ??
      order.courierCode ??
      null,
    INVC_NO: order.invoiceNo ?? null,
    ADD_PRD_YN: 'N',
    ADD_PRD_NO: '0',
    BSN_DEAL_CLF: '01',
    PART_DLV_YN: 'N',
  }
}

/** The products of a purchase are one parcel. */
export const deliveryNo = ({ purchase }: Order) => purchase.orderNo.slice(-8)
/** A cancellation has a number of its own. */
export const cancelNo = ({ productOrderNo }: Order) => productOrderNo.slice(-7)

export function cancelRow({ order, seq }: Placed) {
  const { purchase, goods, quantity, claimedPieces = quantity, claimedAt = purchase.orderedAt } = order
  return {
    ORD_NO: Number(purchase.orderNo),
    ORD_PRD_SEQ: seq,
    ORD_PRD_CN_SEQ: cancelNo(order),
    ORD_CN_STAT_CD_NAME: cancelList(order) === '01' ? '취소요청' : '취소완료',
    ORD_CN_REQ_DT: slashed(claimedAt),
    ORD_CN_QTY: String(claimedPieces),
    ORD_CN_RSN_CD_NAME: '단순변심',
    SLCT_PRD_OPT_NM: optionOf(order).replace(/-\d+개$/, ''),
    DLV_NO: deliveryNo(order),
    PRD_NO: goods.productNo,
  }
}
