import { recordOf } from '../base/checks'
import { nextKoreanDay } from '../base/time'
import { classifyOrderLine } from '../orders/order-category'
import type { OrderLine, OrderSheet } from '../orders/order-line'
import { isPartOf, optionalText, textOf, timeOf } from '../orders/reading/values'
import type { CollectorStore } from '../stores/store-record'
import { itemsOf, levelsOf, valuesOf } from './products/detail'
import { moneyOf, quantityOf, type SellerOfficeRow } from './values'

type Store = Pick<CollectorStore, 'storeId' | 'title'>

interface Status {
  productOrderStatus: string
  deliveryOrderStatus: string
}

const WAITING: Status = { productOrderStatus: 'PAYED', deliveryOrderStatus: 'DISPATCH_WAITING' }
const CONFIRMED = '301'

/** Paid, confirmed, on its way, arrived: what the collection asks for, in this order. */
const statuses = new Map<string, Status>([
  ['202', WAITING],
  [CONFIRMED, WAITING],
  ['401', { productOrderStatus: 'DELIVERING', deliveryOrderStatus: 'DELIVERING' }],
  ['501', { productOrderStatus: 'DELIVERED', deliveryOrderStatus: 'DELIVERED' }],
])

export const st11StatusCodes: readonly string[] = [...statuses.keys()]
/** Of lines that are still to be sent. */
export const st11UnsentCodes: readonly string[] = st11StatusCodes.filter(
  (code) => statuses.get(code)?.productOrderStatus === 'PAYED',
)

/** Open requests, and finished cancellations. */
export const st11CancelLists = ['01', '02'] as const
export type St11CancelList = (typeof st11CancelLists)[number]

/** What the whole application knows the line by. */
export const productOrderNoOf = ({ ORD_NO, ORD_PRD_SEQ }: SellerOfficeRow): string =>
  `${textOf(ORD_NO)}-${textOf(ORD_PRD_SEQ)}`

/** `색상:빨강,사이즈:L-2개` is the option `색상:빨강,사이즈:L` and how many of it were bought. */
const cleanSt11Option = (value: unknown): string | undefined =>
  textOf(value)
    .replace(/-\d+개$/, '')
    .trim() || undefined

/** The two parts of an address are separated by two blanks. */
export function splitSt11Address(value: unknown): { base: string; detail: string } {
  const text = textOf(value)
  const end = text.indexOf('  ')
  return end < 0
    ? { base: text.trim(), detail: '' }
    : { base: text.slice(0, end).trim(), detail: text.slice(end).trim() }
}

/** `chargeDelivery`: the parcel's fee counts on this line. The seller office repeats it on each of its lines. */
export function st11OrderLine(store: Store, row: SellerOfficeRow, chargeDelivery = true): OrderLine {
  const orderedAt = timeOf(row.ORD_STL_END_DT ?? row.ORD_DT) ?? 0
  const status = statusOf(row)
  const amount = amountOf(row)
  const fee = moneyOf(row.SEL_FEE_RT)
  const charged = chargeDelivery ? (moneyOf(row.REAL_LST_DLV_CST) ?? 0) : 0
  const deliveryFee = charged > 0 ? charged : undefined
  // The goods may leave until it ends.
  const dueDay = timeOf(row.SNDPLNDDDAY)
  const state = {
    ...status,
    // It alone tells a confirmed line from a new one, so it is never empty.
    placingOrderAt:
      textOf(row.ORD_PRD_STAT) === CONFIRMED ? (timeOf(row.PLCODR_CNF_DT) ?? (orderedAt || 1)) : undefined,
  }
  return {
    storeId: store.storeId,
    storeTitle: store.title,
    orderNo: textOf(row.ORD_NO),
    productOrderNo: productOrderNoOf(row),
    orderedAt,
    paidAt: timeOf(row.ORD_STL_END_DT) ?? (isKnown(row) && orderedAt > 0 ? orderedAt : undefined),
    dispatchDueAt: dueDay && nextKoreanDay(dueDay) - 1,
    productName: textOf(row.PRD_NM),
    option: cleanSt11Option(row.OPT_NM),
    quantity: quantityOf(row.ORD_QTY),
    ordererName: optionalText(row.ORD_NM),
    receiverName: optionalText(row.RCVR_NM),
    // Without it nobody can tell whether the order was bought by hand, and it would never be bought automatically.
    receiverTelNo1: optionalText(row.RCVR_PRTBL_NO),
    sellerProductCode: optionalText(row.SELLER_PRD_CD),
    amount,
    deliveryFee,
    settlementAmount:
      amount === undefined || fee === undefined ? undefined : amount - fee + (deliveryFee ?? 0),
    deliveryCompanyName: optionalText(row.DLV_ETPRS_NM),
    invoiceNo: optionalText(row.INVC_NO),
    ...state,
    ...classifyOrderLine(state),
  }
}

const isKnown = ({ ORD_PRD_STAT }: SellerOfficeRow) => statuses.has(textOf(ORD_PRD_STAT))

function statusOf({ ORD_PRD_STAT, ORD_PRD_STAT_NM }: SellerOfficeRow): Status {
  const name = optionalText(ORD_PRD_STAT_NM) ?? textOf(ORD_PRD_STAT)
  return statuses.get(textOf(ORD_PRD_STAT)) ?? { productOrderStatus: name, deliveryOrderStatus: name }
}

function amountOf({ ORDER_AMT, SELLER_DSC_PRC }: SellerOfficeRow): number | undefined {
  const paid = moneyOf(ORDER_AMT)
  return paid === undefined ? undefined : paid - (moneyOf(SELLER_DSC_PRC) ?? 0)
}

/** Lays a row of a cancel list over the order's line, or makes a line of it where there is none. */
export function st11ClaimLine(
  store: Store,
  row: SellerOfficeRow,
  base: OrderLine | undefined,
  list: St11CancelList,
): OrderLine {
  const isDone = list === '02' || row.ORD_CN_STAT_CD_NAME === '취소완료'
  const isPart = isPartOf(moneyOf(row.ORD_CN_QTY), base)
  const state = {
    // The buyer waits for the other pieces.
    productOrderStatus: isDone && !isPart ? 'CANCELED' : (base?.productOrderStatus ?? 'PAYED'),
    claimStatus: isDone ? 'CANCEL_DONE' : 'CANCEL_REQUEST',
  }
  return {
    orderedAt: timeOf(row.ORD_CN_REQ_DT) ?? 0,
    productName: '',
    quantity: quantityOf(row.ORD_CN_QTY),
    ...base,
    option: base?.option ?? cleanSt11Option(row.SLCT_PRD_OPT_NM),
    storeId: store.storeId,
    storeTitle: store.title,
    orderNo: textOf(row.ORD_NO),
    productOrderNo: productOrderNoOf(row),
    claimReason: optionalText(row.ORD_CN_RSN_CD_NAME),
    isPartClaim: isPart || undefined,
    ...state,
    ...classifyOrderLine({ placingOrderAt: base?.placingOrderAt, ...state }),
  }
}

/** Who gets this line, with its one product. `stockCode`: the seller's own code of the option that was bought. */
export function st11OrderSheet(storeId: string, row: SellerOfficeRow, stockCode?: string): OrderSheet {
  const address = textOf(row.RCVR_BASE_ADDR)
  const { base, detail } = splitSt11Address(address)
  return {
    storeId,
    marketplaceType: 'st11',
    orderNo: textOf(row.ORD_NO),
    receiverName: textOf(row.RCVR_NM),
    receiverTelNo1: textOf(row.RCVR_PRTBL_NO),
    receiverTelNo2: textOf(row.RCVR_TLPHN2) || textOf(row.RCVR_TLPHN),
    receiverZipCode: textOf(row.RCVR_MAIL_NO),
    receiverIntegratedAddress: [base, detail].filter(Boolean).join(' ') || address,
    receiverDisplayBaseAddress: base,
    receiverDisplayDetailAddress: detail,
    productOrderMemo: textOf(row.ORD_DLV_REQ_CONT),
    individualCustomUniqueCode: '',
    products: [
      {
        productOrderNo: productOrderNoOf(row),
        productName: textOf(row.PRD_NM),
        option: cleanSt11Option(row.OPT_NM) ?? '',
        quantity: quantityOf(row.ORD_QTY),
        sellerProductCode: textOf(row.SELLER_PRD_CD),
        ...(stockCode !== undefined && { productItemManagementCode: stockCode }),
      },
    ],
  }
}

/** Finds the seller's own code of the option that was bought, as a row of the office's list names it. */
export const matchSt11OptionStockCode = (option: unknown, product: unknown): string | undefined =>
  st11StockCodeOf(cleanSt11Option(option), product)

/**
 * The same for an option without the number of pieces. Don't clean it again: a value may end like one, as `블랙-2개` does.
 * Only the order of the values tells which is which.
 */
export function st11StockCodeOf(bought: string | undefined, product: unknown): string | undefined {
  if (!bought) return undefined
  const detail = recordOf(product)
  const names = levelsOf(detail).map(({ name }) => textOf(name).trim())
  const options = itemsOf(detail).map((item) => ({
    code: textOf(item.sellerStockCode).trim(),
    values: valuesOf(item).map((value) => value.trim()),
  }))
  // The commas that separate the parts may also stand in a name, as in `색상,사이즈:블랙`.
  const written = (values: readonly string[]) =>
    values.map((value, level) => `${names[level]}:${value}`).join(',')
  const parts = bought.split(',').map((part) => part.slice(part.indexOf(':') + 1).trim())
  const match =
    options.find(({ values }) => written(values) === bought) ??
    options.find(
      ({ values }) =>
        values.length === parts.length && values.every((value, level) => value === parts[level]),
    )
  return match?.code || undefined
}
