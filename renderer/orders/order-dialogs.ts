import type { MarketplaceType } from '../../shared/market/marketplace'
import type { OrderActionId } from '../../shared/orders/next-actions'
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
import { lineText } from './line-text'

/** The dialogs of single orders. The board shows a step without a dialog as text, not as a button. */
export const orderDialogs: {
  readonly [Action in OrderActionId]?: (group: WorkGroup, market?: MarketplaceType) => void
} = {
  'copy-sheet': sheetDialog,
  'oc-order': supplierDialog,
  'mark-ordered': supplierDialog,
  'confirm-market': confirmDialog,
  'approve-cancel': (group) => cancelDialog(group),
  'handle-return': (group, market) => decisionDialog(group, 'handle-return', market),
  'handle-exchange': (group, market) => decisionDialog(group, 'handle-exchange', market),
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
