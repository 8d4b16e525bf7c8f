import { koreanDay } from '../../base/time'
import type { ConfirmResult, InvoiceItem, InvoiceResult, LineReason } from './action-results'
import { centerCourierCodes } from '../center-couriers'
import { eligibleLines, linesOf, notOrdinaryWork } from './eligible-lines'
import type { MarketAction } from './line-action'
import type { OrderLine } from '../order-line'
import { isShipped } from '../shipped'

/** Why a result is uncertain, for everything that was sent and not seen afterwards. */
export const DISPATCH_UNCERTAIN = '센터 반영을 확인하지 못했습니다. 센터에서 확인하세요.'

/** The parcel is on its way. */
export const dispatch = {
  name: '송장 등록',
  markets: { naver: true, toss: true, st11: true },
  awaits: ({ productOrderStatus }) => productOrderStatus === 'PAYED',
} as const satisfies MarketAction

/** A line whose tracking number may be registered. */
export interface DispatchRow {
  productOrderNo: string
  deliveryCompanyCode: string
  /** Exactly as it was given. */
  invoiceNo: string
  /** Where the line stood in the center when it was read. */
  searchOrderStatusType: string
  dispatchYmdt: string
}

/** Today in Korea, as in 2026.01.05. */
const dispatchDateKst = (now = Date.now()): string => koreanDay(now).replaceAll('-', '.')

/**
 * The lines whose tracking numbers may be registered, on any marketplace. It doesn't matter whether they are confirmed.
 * Of two numbers for one line only the first counts.
 */
export function eligibleDispatch(
  lines: readonly OrderLine[],
  storeId: string,
  items: readonly InvoiceItem[],
  now = Date.now(),
): { eligible: DispatchRow[]; skipped: LineReason[] } {
  const wanted = new Map<string, InvoiceItem>()
  for (const item of items) if (!wanted.has(item.productOrderNo)) wanted.set(item.productOrderNo, item)
  const eligible: DispatchRow[] = []
  const { skipped } = eligibleLines(lines, storeId, wanted.keys(), (line) => {
    const { productOrderNo, deliveryOrderStatus } = line
    const { trackingNumber = '', deliveryCompanyCode = '' } = wanted.get(productOrderNo) ?? {}
    const refusal = notOrdinaryWork(line)
    if (refusal !== undefined) return refusal
    if (!/^[A-Za-z0-9-]{4,30}$/.test(trackingNumber)) {
      return '송장번호는 영문·숫자·하이픈 4~30자로 입력하세요.'
    }
    if (!centerCourierCodes.has(deliveryCompanyCode)) return '센터 택배사를 직접 선택하세요.'
    if (!deliveryOrderStatus) return '주문을 다시 수집한 뒤 시도하세요'
    eligible.push({
      productOrderNo,
      deliveryCompanyCode,
      invoiceNo: trackingNumber,
      searchOrderStatusType: deliveryOrderStatus,
      dispatchYmdt: dispatchDateKst(now),
    })
    return undefined
  })
  return { eligible, skipped }
}

/**
 * After the unconfirmed lines were to be confirmed: the rows that may be dispatched now, and why the others may not. Those
 * whose confirmation is not refused may be dispatched later. `lines` are those of the same store.
 */
export function dispatchAfterConfirmation<Row extends Pick<DispatchRow, 'productOrderNo'>>(
  rows: readonly Row[],
  lines: readonly OrderLine[],
  { confirmed, failed, skipped }: ConfirmResult,
): { rows: Row[]; failed: LineReason[] } {
  const ready = new Set(confirmed)
  for (const { productOrderNo, placingOrderAt } of lines) if (placingOrderAt) ready.add(productOrderNo)
  const reasons = new Map([...skipped, ...failed].map((line) => [line.productOrderNo, line]))
  return {
    rows: rows.filter(({ productOrderNo }) => ready.has(productOrderNo)),
    failed: rows
      .filter(({ productOrderNo }) => !ready.has(productOrderNo))
      .map(
        ({ productOrderNo }) =>
          reasons.get(productOrderNo) ?? {
            productOrderNo,
            reason: '발주확인 결과를 확인하지 못했습니다.',
            again: true,
          },
      ),
  }
}

const NOT_SHIPPED = new Set<string | undefined>(['발송대기', 'DISPATCH_WAITING'])

/** Marketplaces may show a tracking number without the hyphens that it was registered with. */
export const isSameNumber = (shown: string | undefined, registered: string): boolean =>
  shown?.replaceAll('-', '') === registered.replaceAll('-', '')

/** Tells from lines that were read afterwards which tracking numbers have arrived. */
export function verifyDispatch(
  storeId: string,
  rows: readonly Pick<DispatchRow, 'productOrderNo' | 'invoiceNo'>[],
  lines: readonly OrderLine[],
): Pick<InvoiceResult, 'registered' | 'uncertain'> {
  const known = linesOf(lines, storeId)
  const result: Pick<InvoiceResult, 'registered' | 'uncertain'> = { registered: [], uncertain: [] }
  for (const { productOrderNo, invoiceNo } of rows) {
    const line = known.get(productOrderNo)
    const arrived =
      line !== undefined &&
      isShipped(line) &&
      !NOT_SHIPPED.has(line.deliveryOrderStatus) &&
      isSameNumber(line.invoiceNo, invoiceNo)
    if (arrived) result.registered.push(productOrderNo)
    else result.uncertain.push({ productOrderNo, reason: DISPATCH_UNCERTAIN })
  }
  return result
}

/** What a center has refused, each with its reason. */
export interface Refusals {
  confirmation: readonly LineReason[]
  /** Of the tracking number. */
  dispatch: readonly LineReason[]
}

/**
 * Of the lines whose tracking numbers have not arrived, those whose numbers cannot arrive later: the center had refused
 * the number, or to confirm the line, and shows it as never confirmed or as no order to be sent.
 */
export function neverArriving(
  lines: ReadonlyMap<string, OrderLine>,
  missing: readonly string[],
  refusals: Refusals,
): LineReason[] {
  return missing.flatMap((productOrderNo) => {
    const reasonOf = (refused: readonly LineReason[]) =>
      refused.find((line) => line.productOrderNo === productOrderNo)?.reason
    const [unconfirmed, unsent] = [reasonOf(refusals.confirmation), reasonOf(refusals.dispatch)]
    const line = lines.get(productOrderNo)
    if (line === undefined || (unconfirmed ?? unsent) === undefined) return []
    const reason = notOrdinaryWork(line) ?? (line.placingOrderAt ? unsent : (unconfirmed ?? unsent))
    return reason === undefined ? [] : [{ productOrderNo, reason }]
  })
}
