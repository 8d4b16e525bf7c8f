import type { OrderLine } from '../../shared/orders/order-line'
import { actionLabels, type OrderActionId } from '../../shared/orders/next-actions'
import type { WorkGroup } from '../../shared/orders/workboard'
import { ask } from '../ui/bridge'
import { button, element } from '../ui/elements'
import { appendSheet } from '../ui/order-sheet'
import { toast } from '../ui/dialogs/toast'
import { modal, type WorkDialog } from '../ui/dialogs/work-dialog'

/** The dialogs of single orders. The board shows a step without a dialog as text, not as a button. */
export const orderDialogs: { readonly [Action in OrderActionId]?: (group: WorkGroup) => void } = {
  'copy-sheet'(group) {
    const { storeId, orderNo } = group.representative
    void appendSheet(popup(group, 'copy-sheet', '주문정보').body, storeId, orderNo)
  },
}

const WIDE: readonly OrderActionId[] = ['copy-sheet', 'oc-order', 'mark-ordered']

/** The frame of every dialog about one order. */
export function popup(
  { representative, lines }: WorkGroup,
  action: OrderActionId,
  heading: string = actionLabels[action],
): WorkDialog {
  const { storeId, storeTitle, orderNo, productOrderNo } = representative
  const names = lines.map(({ productName }) => productName)
  const view = modal(heading, {
    wide: lines.length > 1 || WIDE.includes(action),
    meta: `${storeTitle} · 주문 ${orderNo}`,
    summary: names[0] ?? '',
    summaryTitle: names.join(' / '),
    ...(names.length > 1 ? { summaryExtra: `외 ${names.length - 1}건` } : {}),
  })
  view.auxiliary.append(
    button('센터에서 열기', () =>
      view.execute(() => kovela.smartstore.openInCenter(storeId, productOrderNo)),
    ),
  )
  return view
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
export const lineText = ({ productOrderNo, productName, option, quantity }: OrderLine): string =>
  `${productOrderNo} · ${productName} · ${option || '옵션 없음'} · ${quantity}개`
