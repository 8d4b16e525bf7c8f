/*
 * Lets the seller confirm the open lines of one order and shows what became of each. The lines are
 * chosen when the dialog opens, and their numbers go through sendLines in one call. A dialog makes
 * one attempt: afterwards it is finished, whether all, some or none of the lines went through.
 */
import { outside } from '../../../shared/base/outside-text'
import type { IpcResult } from '../../../shared/bridge-contract'
import type { WorkGroup } from '../../../shared/orders/workboard'
import { element } from '../../ui/elements'
import { reasonAgainst } from './bulk-targets'
import { outcomeBlocks, resultArea } from './line-outcomes'
import { cautionIfUnclear, popup } from './order-popup'
import { sendLines } from './send-lines'

const NO_ANSWER = '발주확인 결과를 가져오지 못했습니다. 센터에서 처리 상태를 확인하세요.'

/** Confirms an order on its marketplace. */
export function confirmDialog(group: WorkGroup): void {
  // Uses the rules of the bulk run except its check for unclear actions. A line with an unclear
  // earlier confirmation therefore stays here, and cautionIfUnclear gets to see it below.
  const lines = group.lines.filter((line) => reasonAgainst('confirm', line) === undefined)
  const numbers = lines.map(({ productOrderNo }) => productOrderNo)
  const view = popup(group, 'confirm-market')
  const list = element('ul', undefined, 'order-products scroll')
  list.ariaLabel = '발주확인 대상 상품주문'
  list.append(
    ...lines.map(({ productName, quantity, productOrderNo }) => {
      const item = element('li', `${outside(productName)} · ${quantity}개`, 'cut')
      item.title = `상품주문 ${productOrderNo}`
      return item
    }),
  )
  const results = resultArea()
  const caution =
    lines.length > 0
      ? `${lines.length}건 발주확인 후 발송기한 내 발송 필요`
      : '발주확인할 상품주문이 없습니다. 이미 발주확인됐거나 클레임/처리 완료 상태입니다.'
  view.body.append(
    ...cautionIfUnclear(lines, 'confirm'),
    element('p', caution, 'alert warning'),
    ...(lines.length > 0 ? [list] : []),
    results,
  )

  const label = `${lines.length}건 발주확인`
  const submit = view.submit(label, async () => {
    // Disabled before the wait, so a second click can't send the same lines again.
    submit.disabled = true
    submit.textContent = '발주확인 중…'
    await view.execute(confirm, undefined, `${lines.length}건 발주확인 완료`, true)
    // Another attempt needs a new dialog, which the seller opens from what the board then shows.
    submit.textContent = label
    view.finish()
  })
  submit.disabled = lines.length === 0
  // With nothing to confirm, the dialog is finished from the start.
  if (submit.disabled) view.finish()

  async function confirm(): Promise<IpcResult> {
    let answer
    try {
      answer = await sendLines('confirm', group.representative.storeId, numbers)
    } catch {
      // The text stays in the results area as well as in the returned error.
      results.replaceChildren(element('p', NO_ANSWER, 'alert danger'))
      return { ok: false, error: { code: 'CENTER_CONFIRM', message: NO_ANSWER } }
    }
    if (!answer.ok) {
      results.replaceChildren(element('p', answer.error.message, 'alert danger'))
      return answer
    }
    const outcomes = answer.data
    results.replaceChildren(...outcomeBlocks(outcomes, '발주확인 ✓'))
    const done = outcomes.filter(({ state }) => state === 'done').length
    // A partial success is returned as a failure, so that it isn't reported as complete. With 2 of
    // 3 lines done the message begins with "2건"; with none done it says that the confirmation
    // wasn't finished.
    if (done === outcomes.length) return answer
    const told = done > 0 ? `${done}건 발주확인 완료` : '발주확인을 마치지 못했습니다'
    const message = `${told} · 미처리 주문을 확인하세요.`
    return { ok: false, error: { code: 'CENTER_CONFIRM_PARTIAL', message } }
  }
}
