import { outside } from '../../shared/base/outside-text'
import type { OrderLine } from '../../shared/orders/order-line'
import type { OrderActionId } from '../../shared/orders/next-actions'
import { FINAL_STATUS } from '../../shared/orders/step-buttons'
import type { WorkGroup } from '../../shared/orders/workboard'
import { ask } from '../ui/bridge'
import { element } from '../ui/elements'
import { appendSheet } from '../ui/order-sheet'
import { toast } from '../ui/dialogs/toast'
import { cancelDialog, decisionDialog } from './actions/claim-dialog'
import { confirmDialog } from './actions/confirm-dialog'
import { invoiceDialog } from './actions/invoice-dialog'
import { popup, sheetDialog } from './actions/order-popup'
import { supplierDialog } from './actions/supplier-dialog'

/** The dialogs of single orders. The board shows a step without a dialog as text, not as a button. */
export const orderDialogs: { readonly [Action in OrderActionId]?: (group: WorkGroup) => void } = {
  'copy-sheet': sheetDialog,
  'oc-order': supplierDialog,
  'mark-ordered': supplierDialog,
  'confirm-market': confirmDialog,
  'approve-cancel': cancelDialog,
  'handle-return': (group) => decisionDialog(group, 'handle-return'),
  'handle-exchange': (group) => decisionDialog(group, 'handle-exchange'),
  'register-invoice': (group) => invoiceDialog(group, 'register-invoice'),
  'confirm-and-invoice': (group) => invoiceDialog(group, 'confirm-and-invoice'),
}

/** Shows the receiver and the products of an order. Addresses are kept only while the order needs work. */
export function showOrderInfo(group: WorkGroup): void {
  const view = popup(group, 'copy-sheet', '주문정보')
  const { storeId, orderNo, receiverName } = group.representative
  if (group.flags.actionable) {
    void appendSheet(view.body, storeId, orderNo, view)
    return
  }
  view.body.append(
    element(
      'p',
      '완료·입금대기 주문의 배송지는 보관하지 않습니다. 목록에서 수집한 정보만 표시합니다.',
      'muted',
    ),
    element('p', `주문번호 ${orderNo} · 수취인 ${receiverName || '—'}`),
    ...group.lines.map((line) => element('p', `${lineText(line)} · ${line.sellerProductCode || '—'}`)),
  )
  view.submit('주문번호 복사', async () => toast(await ask(kovela.app.copyText(orderNo)), '복사됨'))
}

/** A product of an order in one line. */
export const lineText = (line: OrderLine): string => {
  const { productOrderNo, productName, option, quantity } = line
  const parts = [productOrderNo, outside(productName), outside(option || '옵션 없음'), `${quantity}개`]
  return [...parts, ...claimOf(line)].join(' · ')
}

/** What the buyer cancels or sends back must not be sent with the rest of the order. */
export function claimOf({ section, category, claimStatus, isPartClaim }: OrderLine): string[] {
  if (section === 'claim' || FINAL_STATUS.get(category)?.tone === 'closed') {
    return [isPartClaim ? `일부 ${category}` : category]
  }
  // The buyer waits for the other pieces.
  return claimStatus?.endsWith('CANCEL_DONE') ? ['일부 취소완료'] : []
}
