import type { ClaimType } from '../../../shared/orders/actions/action-results'
import { actionLabels, type OrderActionId } from '../../../shared/orders/next-actions'
import type { OrderLine } from '../../../shared/orders/order-line'
import type { MarketOrderAction } from '../../../shared/orders/actions/market-actions'
import type { WorkGroup } from '../../../shared/orders/workboard'
import { whileBusy } from '../../ui/dialogs/hold-focus'
import { toast } from '../../ui/dialogs/toast'
import { modal, type WorkDialog } from '../../ui/dialogs/work-dialog'
import { ask } from '../../ui/bridge'
import { button, element } from '../../ui/elements'
import { appendSheet } from '../../ui/order-sheet'
import { unclearText } from '../unclear-text'

const WIDE: readonly OrderActionId[] = ['copy-sheet', 'oc-order', 'mark-ordered']

/** The frame of every dialog about one order. */
export function popup(
  group: WorkGroup,
  action: OrderActionId,
  heading: string = actionLabels[action],
  settleMs = 0,
): WorkDialog {
  const { representative, lines } = group
  const { storeTitle, orderNo } = representative
  const names = lines.map(({ productName }) => productName)
  const view = modal(heading, {
    wide: lines.length > 1 || WIDE.includes(action),
    settleMs,
    meta: `${storeTitle} · 주문 ${orderNo}`,
    summary: names[0] ?? '',
    summaryTitle: names.join(' / '),
    ...(names.length > 1 ? { summaryExtra: `외 ${names.length - 1}건` } : {}),
  })
  // Only to be read and copied.
  if (action === 'copy-sheet') view.leave.textContent = '닫기'
  const center: HTMLButtonElement = button(actionLabels['open-center'], () => openCenter(center, group))
  view.auxiliary.append(center)
  return view
}

/** Leaves the dialog as it is: what was typed there is still wanted. */
export async function openCenter(
  control: HTMLButtonElement,
  { representative }: WorkGroup,
  claim?: ClaimType,
): Promise<void> {
  const { storeId, productOrderNo } = representative
  const answer = await whileBusy(control, () =>
    kovela.smartstore.openInCenter(storeId, productOrderNo, claim),
  )
  if (!answer.ok) toast(answer)
}

/** Warns before something is sent that may have arrived already. */
export function cautionIfUnclear(lines: readonly OrderLine[], action: MarketOrderAction): HTMLElement[] {
  const text = unclearText(lines, action)
  return text === '' ? [] : [element('p', text, 'alert warning')]
}

/** Shows the receiver, to buy the order elsewhere by hand. */
export function sheetDialog(group: WorkGroup): void {
  const { storeId, orderNo } = group.representative
  void appendSheet(popup(group, 'copy-sheet', '주문정보').body, storeId, orderNo)
}

/** Has the order's store read again. The board is redrawn when that has ended. */
export function refreshStore({ representative }: WorkGroup): void {
  void ask(kovela.orders.refreshStoreOrders(representative.storeId))
}
