import { recordOf } from '../../../shared/base/checks'
import { firstText, recordsIn } from '../../../shared/smartstore/center-values'
import type { CenterPage } from '../center/center-page'
import { checkRows, RefusedError, type TaskProgress, type TaskResult, uncheckedLine } from './task'

const EMPTY_CONFIRM_MESSAGE = '일시적인 장애가 발생했습니다.'
const INVALID_CONFIRM_MESSAGE =
  '취소진행중이거나 이미 발주처리된 주문만 선택하신 경우, 발주확인되지 않으니 확인 후 다시 진행해 주세요.'
const DIRECT_CONFIRM_MESSAGE = '직계약 상품은 물류사만 발주확인 가능합니다.'
const ARRIVAL_CONFIRM_MESSAGE = 'N배송(도착보장) 상품은 센터에서 직접 발주확인하세요.'

const DIRECT = 'PLACE_ORDER_LOGISTICS_DIRECT_PRODUCT_NOT_CERTIFIED'
/** It is confirmed already, or being cancelled. */
const CHANGED = 'PLACE_ORDER_INVALID_PRODUCT_ORDER_STATUS'
const reasons = new Map([
  [CHANGED, '취소 진행 중이거나 이미 발주확인된 주문'],
  [DIRECT, '직계약 상품은 물류사만 발주확인 가능'],
])

const confirmationFailureReason = (code: string | undefined): string =>
  (code && (reasons.get(code) ?? code)) || EMPTY_CONFIRM_MESSAGE

/** What the center says about one line. */
interface ConfirmationRow {
  success: boolean
  failureCode?: string
  arrivalGuaranteed: boolean
}

/**
 * 발주확인: the center checks all lines first, and then confirms those that may be confirmed from here. `changed` are no
 * longer as they were when the store was read.
 */
export async function confirmOrders(
  { request }: Pick<CenterPage, 'request'>,
  productOrderNos: readonly string[],
  { refuse, sending }: TaskProgress,
): Promise<TaskResult> {
  const ask = async (operationName: Operation, numbers: readonly string[], leaving?: () => void) =>
    rowsIn(await request('/o/v3/graphql', 'POST', question(operationName, numbers), leaving), numbers)
  const parts = await checkRows(productOrderNos, async (numbers) => {
    const rows = await ask('validatePlaceOrderSeller', numbers)
    if (rows.size === 0) throw new RefusedError(EMPTY_CONFIRM_MESSAGE)
    return rows
  })
  if (parts.every(({ error }) => error)) throw parts[0]?.error
  const checked = new Map(parts.flatMap(({ answer = [] }) => [...answer]))
  const reasonForAll = refusalOfAll([...checked.values()])
  const good = [...checked].flatMap(([productOrderNo, { success, arrivalGuaranteed }]) =>
    success && !arrivalGuaranteed ? [productOrderNo] : [],
  )
  const placed: ReadonlyMap<string, ConfirmationRow> =
    good.length > 0 ? await ask('placeOrderSeller', good, () => sending(good)) : new Map()
  const confirmed: string[] = []
  const changed: string[] = []
  for (const { rows, error } of parts) {
    for (const productOrderNo of rows) {
      if (error) {
        refuse(uncheckedLine(productOrderNo, '발주확인', error))
        continue
      }
      const isSent = good.includes(productOrderNo)
      const { success, failureCode } = (isSent ? placed : checked).get(productOrderNo) ?? {}
      if (isSent && success) {
        confirmed.push(productOrderNo)
        continue
      }
      if (failureCode === CHANGED) changed.push(productOrderNo)
      const reason = success
        ? ARRIVAL_CONFIRM_MESSAGE
        : (reasonForAll ?? confirmationFailureReason(failureCode))
      refuse({ productOrderNo, reason, again: reason === EMPTY_CONFIRM_MESSAGE || undefined })
    }
  }
  return { confirmed, changed, failed: [], isContent: confirmed.length > 0 }
}

/** What the center's own page says when it takes none of the lines. */
function refusalOfAll(rows: readonly ConfirmationRow[]): string | undefined {
  if (rows.some(({ success }) => success)) return undefined
  return rows.every(({ failureCode }) => failureCode === DIRECT)
    ? DIRECT_CONFIRM_MESSAGE
    : INVALID_CONFIRM_MESSAGE
}

function rowsIn(answer: unknown, wanted: readonly string[]): Map<string, ConfirmationRow> {
  const { errors, data } = recordOf(answer)
  const [error] = recordsIn(errors)
  if (error) throw new RefusedError(firstText(error.message) ?? EMPTY_CONFIRM_MESSAGE)
  // The contract checks have looked at the rows.
  const rows = recordsIn(recordOf(recordOf(data).result).contents).map((row) => {
    const { success, failureCode, arrivalGuaranteed } = row
    return [
      String(row.productOrderNo),
      {
        success: success === true,
        failureCode: firstText(failureCode),
        arrivalGuaranteed: arrivalGuaranteed === true,
      },
    ] as const
  })
  return new Map(rows.filter(([productOrderNo]) => wanted.includes(productOrderNo)))
}

type Operation = 'validatePlaceOrderSeller' | 'placeOrderSeller'

const operator = ['TYPE', 'ID', 'DISPLAY_ID', 'DISPLAY_NAME', 'IP_ADDRESS'].map(
  (name) => `X_OPERATOR_${name}`,
)

/** As the center's own order page asks it, because it may refuse other queries. */
function question(operationName: Operation, productOrderNoList: readonly string[]) {
  const types = operator.map((name) => `$${name}: String!`).join(', ')
  const values = operator.map((name) => `${name}: $${name}`).join(', ')
  return {
    operationName,
    query: `mutation ${operationName}(${types}, $data: PlaceOrderRequestInput) {
  result: ${operationName}(${values}, data: $data) { ...placeOrderResponseField }
}
fragment placeOrderResponseField on PlaceOrderResponse { contents { ...placeOrderResponseContentField } }
fragment placeOrderResponseContentField on PlaceOrderResponseContent {
  arrivalGuaranteed failureCode index productOrderNo success
}`,
    variables: { ...Object.fromEntries(operator.map((name) => [name, ''])), data: { productOrderNoList } },
  }
}
