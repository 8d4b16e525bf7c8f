/*
 * Lets the seller enter courier and tracking number for the open lines of an order and registers
 * them in one call. Each line gets a row from invoiceRow, filled in from the supplier's parcel
 * where there is one, and the dialog asks the rows whether they are empty or valid and what to
 * send. Changes in the form pass through update(), which sets the button. After one attempt
 * finish() locks the form for good.
 */
import type { IpcResult } from '../../../shared/bridge-contract'
import { centerCouriers } from '../../../shared/orders/center-couriers'
import { getShippingCompanyCode } from '../../../shared/orders/delivery-company'
import type { OrderLine } from '../../../shared/orders/order-line'
import { supplierParcel } from '../../../shared/orders/supplier-parcel'
import { lineFlags, type WorkGroup } from '../../../shared/orders/workboard'
import { element } from '../../ui/elements'
import { checkbox, field } from '../../ui/fields'
import { outcomeBlocks, resultArea } from './line-outcomes'
import { cautionIfUnclear, popup } from './order-popup'
import { registerLines } from './send-lines'

const NO_ANSWER = '송장 등록 결과를 가져오지 못했습니다. 센터에서 처리 상태를 확인하세요.'

const GUESSED = '추정한 송장번호입니다. 이 주문의 발주가 맞는지 오너클랜에서 확인하세요.'

/**
 * Shared by the check in code and the pattern of the input, so the two can't drift apart. The
 * hyphen is escaped because browsers compile patterns with the `v` flag, which refuses a bare one
 * there.
 */
const TRACKING_NUMBER = '[A-Za-z0-9\\-]{4,30}'
/**
 * Needs its own anchors: an input's pattern has to match the whole value anyway, a RegExp doesn't.
 * 'AB-1' passes with four characters, 'AB1' is too short.
 */
const isTrackingNumber = new RegExp(`^${TRACKING_NUMBER}$`)

/** Registers the tracking numbers of one order, and confirms the order first if that is still to be done. */
export function invoiceDialog(group: WorkGroup, action: 'register-invoice' | 'confirm-and-invoice'): void {
  const view = popup(group, action, '송장 등록')
  const lines = group.lines.filter((line) => {
    const { claim, invoiceRegistered } = lineFlags(line)
    return line.productOrderStatus === 'PAYED' && claim === undefined && !invoiceRegistered
  })
  // Looks at all paid lines of the order, including those that get no row.
  const unconfirmed = group.lines.some(
    ({ productOrderStatus, placingOrderAt }) => productOrderStatus === 'PAYED' && !placingOrderAt,
  )
  // map also passes the index and the whole array; invoiceRow uses the array's length.
  const rows = lines.map(invoiceRow)
  const confirmToo = checkbox('발주확인도 함께', true)
  // Disabling a fieldset disables the controls in it, which lets finish() lock all rows with one
  // assignment.
  const form = element('fieldset', undefined, 'invoice-rows')
  form.append(
    ...rows.map((row) => row.element),
    ...(rows.length > 1
      ? [element('p', '송장번호를 비워 둔 상품주문은 등록하지 않습니다.', 'muted small-text')]
      : []),
    ...(unconfirmed ? [confirmToo.label] : []),
  )
  const results = resultArea()
  view.body.append(
    ...cautionIfUnclear(lines, 'dispatch'),
    ...(rows.length > 0 ? [form] : [element('p', '송장을 등록할 상품주문이 없습니다.', 'muted')]),
    results,
  )

  let finished = false
  // Stays 0 when the call is lost or refused, and finish() then hides the button.
  let registered = 0
  // The checkbox exists even when it isn't shown, so its tick counts only together with
  // `unconfirmed`.
  const confirmFirst = () => unconfirmed && confirmToo.box.checked
  // The label is empty because update() sets it before the dialog is handed over to the seller.
  const submit = view.submit('', async () => {
    if (!isValid()) return
    submit.textContent = '등록 중…'
    submit.disabled = true
    await view.execute(register, undefined, '송장 등록 완료', true, true)
    finish()
  })
  const filled = () => rows.filter((row) => !row.isEmpty())
  // Blank rows are skipped, but one wrong row holds back the rest. Of two rows, a valid one and a
  // blank one send one item; a valid one and one with '12' send nothing.
  const isValid = () => !finished && filled().length > 0 && filled().every((row) => row.isValid())
  function update() {
    submit.textContent = confirmFirst() ? '발주확인+송장 등록' : '송장 등록'
    submit.disabled = !isValid()
  }
  if (rows.length === 0) view.finish()
  /** Another attempt needs a new dialog, which the seller opens from what the board then shows. */
  function finish() {
    // `finished` also keeps isValid() false, so a later update() can't enable the button again.
    finished = submit.disabled = form.disabled = true
    submit.textContent = '처리 완료'
    // Beside a refusal it would say that all went well.
    submit.hidden = registered === 0
    view.finish()
  }
  // Both events bubble up from the controls, so the fieldset can listen for all rows and the
  // checkbox.
  for (const type of ['input', 'change']) form.addEventListener(type, update)
  update()

  async function register(): Promise<IpcResult> {
    // Taken before the wait, so the call carries the values as they stood at the click.
    const items = filled().map((row) => row.item())
    const { storeId } = group.representative
    let answer
    try {
      answer = await registerLines(storeId, items, { confirmFirst: confirmFirst() })
    } catch {
      results.replaceChildren(element('p', NO_ANSWER, 'alert warning'))
      return { ok: false, error: { code: 'CENTER_DISPATCH', message: NO_ANSWER } }
    }
    if (!answer.ok) {
      results.replaceChildren(element('p', answer.error.message, 'alert danger'))
      return answer
    }
    const outcomes = answer.data
    results.replaceChildren(...outcomeBlocks(outcomes, '송장 ✓'))
    // Set before the return, as finish() reads it after execute. With 2 of 3 items done the result
    // is a failure whose message begins with "2건", and the button stays visible.
    registered = outcomes.filter(({ state }) => state === 'done').length
    if (registered === outcomes.length) return answer
    const told = registered > 0 ? `${registered}건 송장 등록 완료` : '송장 등록을 마치지 못했습니다'
    const message = `${told} · 상품주문별 결과를 확인하세요.`
    return { ok: false, error: { code: 'CENTER_DISPATCH_PARTIAL', message } }
  }
}

/**
 * The third parameter is the array that map passes along; it tells whether the row stands alone.
 */
function invoiceRow(line: OrderLine, _index: number, { length }: readonly OrderLine[]) {
  const { productOrderNo, productName, autoInvoice } = line
  const parcel = supplierParcel(line)
  const row = element('div', undefined, 'invoice-row')
  const caption = element('p', `상품주문 ${productOrderNo} · ${productName}`, 'cut muted')
  caption.title = caption.textContent
  const courier = element('select')
  courier.required = true
  courier.append(
    new Option('직접 선택', ''),
    ...centerCouriers.map(({ code, name }) => new Option(name, code)),
  )
  const tracking = element('input')
  // Of several products some may be sent first.
  tracking.required = length === 1
  tracking.placeholder = '송장번호'
  // Allows spaces around a pasted number, which are trimmed before the check and before sending.
  tracking.pattern = `\\s*${TRACKING_NUMBER}\\s*`
  tracking.title = '영문, 숫자, 하이픈(-) 4~30자'
  courier.value = getShippingCompanyCode(parcel?.courier ?? '')
  // A select given a value that none of its options has selects nothing. This returns it to the
  // blank first option, which isValid() refuses until the seller picks a courier.
  if (courier.selectedIndex < 0) courier.value = ''
  tracking.value = parcel?.number ?? ''
  row.append(caption, field('택배사', courier), field('송장번호', tracking))
  // The number is filled in all the same, so the seller has to be told to check it.
  if (parcel?.isGuess) row.append(element('p', GUESSED, 'alert warning small-text'))
  if (autoInvoice !== undefined) {
    const { state, reason } = autoInvoice
    const text = state === 'attempting' ? '자동 등록 진행 중' : `마지막 자동 등록: ${reason}`
    row.append(element('p', text, 'muted small-text'))
  }
  return {
    element: row,
    // Looks at the number alone: a courier chosen without a number still leaves the row out.
    isEmpty: () => tracking.value.trim() === '',
    isValid: () => courier.value !== '' && isTrackingNumber.test(tracking.value.trim()),
    item: () => ({
      productOrderNo,
      deliveryCompanyCode: courier.value,
      trackingNumber: tracking.value.trim(),
    }),
  }
}
