import type { AppSettings, NotifyLevel } from '../../shared/account/settings-record'
import { isRecord } from '../../shared/base/checks'
import { inquiryNotifyAllows } from '../../shared/notices/notice-policy'
import type { KakaoEvent, KakaoEventName } from '../../shared/notices/kakao-event'
import type { OrderLine } from '../../shared/orders/order-line'
import { kakaoDedupeKey } from './kakao-dedupe-key'

/** Of most texts in an event, in UTF-16 code units. */
export const LONGEST_TEXT = 200

/** The outbox reads an inquiry event's kind back from these. */
export const inquiryLabels = { new: '신규 문의', overdue: '24시간 이상 미답변 문의' } as const

/** Whether the seller wants to hear of the event at the level `important`. */
const isImportant: Record<Exclude<KakaoEventName, 'inquiries'>, boolean> = {
  new_orders: false,
  auto_order_success: false,
  auto_order_failure: true,
  insufficient_balance: true,
  cancel_oc_cancelled: false,
  cancel_oc_requested: true,
  cancel_shipped: true,
}

const isEventName = (name: unknown): name is KakaoEventName =>
  typeof name === 'string' && (name === 'inquiries' || Object.hasOwn(isImportant, name))

const kakaoAllows = (level: NotifyLevel, event: Exclude<KakaoEventName, 'inquiries'>): boolean =>
  level === 'all' || (level === 'important' && isImportant[event])

/** Whether the seller's settings let this event go to the phone. */
export function isWanted(settings: AppSettings, { event, statusLabel }: KakaoEvent): boolean {
  if (event !== 'inquiries') return kakaoAllows(settings.orderKakaoNotify, event)
  const kind = statusLabel === inquiryLabels.overdue ? 'overdue' : 'new'
  return inquiryNotifyAllows(settings.inquiryKakaoNotify ?? 'all', kind)
}

type Check = (value: unknown) => boolean
const textUpTo =
  (length: number): Check =>
  (value) =>
    typeof value === 'string' && value.length <= length
const numberFrom =
  (least: number, whole = false): Check =>
  (value) =>
    typeof value === 'number' &&
    Number.isFinite(value) &&
    value >= least &&
    (!whole || Number.isInteger(value))

/** In the order in which they are sent. */
const optionalFields: Record<Exclude<keyof KakaoEvent, 'storeId' | 'event' | 'dedupeKey'>, Check> = {
  orderNo: textUpTo(Number.POSITIVE_INFINITY),
  productName: textUpTo(LONGEST_TEXT),
  statusLabel: textUpTo(20),
  reason: textUpTo(LONGEST_TEXT),
  summary: textUpTo(LONGEST_TEXT),
  extraCount: numberFrom(0),
  amount: numberFrom(0, true),
  profitRate: numberFrom(Number.NEGATIVE_INFINITY),
  count: numberFrom(1),
}

/** Returns the event with the fields that the backend knows, in their order. Throws when one is not valid. */
export function checkedEvent(value: unknown): KakaoEvent {
  const { storeId, event, dedupeKey, ...rest } = isRecord(value) ? value : {}
  const present = Object.entries(optionalFields).filter(([name]) => (rest[name] ?? undefined) !== undefined)
  const isValid =
    typeof storeId === 'string' &&
    isEventName(event) &&
    typeof dedupeKey === 'string' &&
    dedupeKey.length <= LONGEST_TEXT &&
    present.every(([name, check]) => check(rest[name]))
  if (!isValid) throw new Error('카카오톡 발송 기록 형식이 잘못되었습니다.')
  return { storeId, event, dedupeKey, ...Object.fromEntries(present.map(([name]) => [name, rest[name]])) }
}

const byText = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

/**
 * One event for each store, for lines that the caller has chosen. `rates` holds the profit rates of orders that were
 * bought, by the JSON text of store id and order number.
 */
export function aggregateKakaoOrders(
  event: 'new_orders' | 'auto_order_success',
  lines: readonly OrderLine[],
  rates?: ReadonlyMap<string, number>,
): KakaoEvent[] {
  const storeIds = new Set(lines.map(({ storeId }) => storeId))
  return [...storeIds].map((storeId) => {
    const own = lines
      .filter((line) => line.storeId === storeId)
      .toSorted((a, b) => byText(a.orderNo, b.orderNo) || byText(a.productOrderNo, b.productOrderNo))
    const count = new Set(own.map(({ orderNo }) => orderNo)).size
    const sum = own.reduce((total, { amount = 0 }) => total + amount, 0)
    const amount = Math.max(0, Math.round(sum))
    const earned = own.reduce(
      (total, { orderNo, amount: paid = 0 }) =>
        total + (rates?.get(JSON.stringify([storeId, orderNo])) ?? 0) * paid,
      0,
    )
    const identities = own.map((line) => JSON.stringify([line.orderNo, line.productOrderNo, line.orderedAt]))
    return {
      storeId,
      event,
      dedupeKey: kakaoDedupeKey(storeId, event, identities),
      orderNo: own[0]?.orderNo,
      productName: own[0]?.productName.slice(0, LONGEST_TEXT),
      extraCount: count - 1,
      amount,
      count,
      ...(event === 'new_orders'
        ? { statusLabel: '신규주문' }
        : rates && amount > 0
          ? { profitRate: earned / amount }
          : {}),
    }
  })
}
