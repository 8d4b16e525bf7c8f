/*
 * Builds the panel that marks an order as bought elsewhere, with an optional memo. `run` saves the
 * mark for all lines first and goes no further if that is refused. Then it settles the view,
 * confirms the open lines if the seller was offered that and left it ticked, and refreshes the
 * store. The offer depends on `mayBeBought`, which looks at the automatic ordering of the store.
 */
import type { OrderLine } from '../../../shared/orders/order-line'
import { entryOf } from '../../../shared/stores/per-store'
import { ask } from '../../ui/bridge'
import { element } from '../../ui/elements'
import { checkbox, field } from '../../ui/fields'
import { repaint } from '../../ui/repaint'
import { NOT_IN_ANSWER } from './line-outcomes'
import { refreshStore } from './order-popup'
import { sendLines } from './send-lines'
import { type MethodPanel, type MethodView, tell, type UnsettledOrder } from './supplier-methods'

const WARNING =
  '이 표시는 이 PC에만 남습니다. 다른 PC가 자동 처리를 맡았을 때 같은 주문을 또 발주하지 않도록 발주확인도 바로 하세요.'

/** Marks the order as bought elsewhere. */
export function elsewherePanel(
  { group, lines, ownerclanLines }: UnsettledOrder,
  view: MethodView,
): MethodPanel {
  const panel = element('fieldset')
  const memo = element('input')
  memo.maxLength = 200
  memo.placeholder = '예: 쿠팡에서 구매'
  memo.ariaLabel = '직접 발주 메모'
  panel.append(field('메모 (선택)', memo), element('p', '개인정보는 입력하지 마세요', 'muted small-text'))
  const warning = element('p', WARNING, 'alert warning')
  const confirmToo = checkbox('발주확인도 함께', true)
  // The panel does not wait for the settings: the warning and the box are added later, or not at
  // all.
  void mayBeBought(ownerclanLines).then((does) =>
    repaint(view.dialog, () => panel.append(...(does ? [warning, confirmToo.label] : []))),
  )
  const { storeId } = group.representative

  /** Returns why the order could not be confirmed, if that is so. */
  async function confirm(): Promise<string | undefined> {
    // Lines with a `placingOrderAt` are confirmed already. Of three lines with one confirmed, two
    // numbers are sent.
    const open = lines.filter(({ placingOrderAt }) => !placingOrderAt)
    const numbers = open.map(({ productOrderNo }) => productOrderNo)
    // A rejected call becomes `undefined` instead of an exception, so `run` still gets to refresh
    // the store and tell the reason.
    const answer = await sendLines('confirm', storeId, numbers).catch(() => undefined)
    if (answer === undefined) return NOT_IN_ANSWER
    if (!answer.ok) return answer.error.message
    return answer.data.find(({ state }) => state !== 'done')?.reason
  }

  return {
    element: panel,
    label: () => '직접 발주로 표시',
    canChoose: () => true,
    canRun: () => lines.length > 0,
    async run() {
      const numbers = lines.map(({ productOrderNo }) => productOrderNo)
      const answer = await kovela.actions.markSupplierOrdered(storeId, numbers, memo.value)
      if (!answer.ok) {
        tell(view, answer.error.message, 'alert danger')
        return answer
      }
      tell(view, '발주 ✓ (직접) · 송장은 나중에 직접 입력하세요.', 'done')
      view.settled()
      // The box starts out ticked even when it was never shown, so its tick counts only while the
      // warning is in the page.
      const failure = warning.isConnected && confirmToo.box.checked ? await confirm() : undefined
      refreshStore(group)
      if (failure === undefined) return answer
      const message = '발주확인은 하지 못했습니다.'
      tell(view, `${message} ${failure}`, 'alert danger')
      // The mark is saved by now and stays. This failure is about the confirmation alone.
      return { ok: false, error: { code: 'CENTER_CONFIRM', message } }
    },
  }
}

/**
 * Marks of what was bought elsewhere stay on this computer. Another one that buys new orders by itself, now or as soon as
 * this one is switched off, would buy these lines as well, unless they are confirmed.
 */
async function mayBeBought(lines: readonly OrderLine[]): Promise<boolean> {
  const open = lines.find(({ placingOrderAt }) => !placingOrderAt)
  if (open === undefined) return false
  const settings = await ask(kovela.app.getSettings())
  return settings.ok && entryOf(settings.data.autoOrderStores, open.storeId)?.enabled === true
}
