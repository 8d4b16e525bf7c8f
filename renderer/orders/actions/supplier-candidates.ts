import { outside } from '../../../shared/base/outside-text'
import type { OrderLine } from '../../../shared/orders/order-line'
import type { OwnerclanCandidate } from '../../../shared/ownerclan/match-record'
import { deriveLumaroOrOwnerclanProductId } from '../../../shared/ownerclan/product-code'
import { element } from '../../ui/elements'
import { money, orderDate } from '../../ui/formats'
import { ocStatusText } from '../../ui/ownerclan-labels'
import { refreshStore } from './order-popup'
import { type MethodPanel, type MethodView, NO_ANSWER, tell, type UnsettledOrder } from './supplier-methods'

/** Links the order with purchases that exist. */
export function linkPanel({ group, lines, candidates }: UnsettledOrder, view: MethodView): MethodPanel {
  const panel = element('fieldset')
  const ticked = new Set<string>()
  if (candidates.length > 0) {
    panel.append(
      candidateTable(candidates, lines, (purchaseId, isTicked) => {
        if (isTicked) ticked.add(purchaseId)
        else ticked.delete(purchaseId)
        view.update()
      }),
    )
  }
  return {
    element: panel,
    label: () => `선택한 주문 연결 (${ticked.size})`,
    canChoose: () => candidates.length > 0,
    canRun: () => ticked.size > 0,
    async run() {
      const wanted = [...ticked]
      const { storeId, orderNo } = group.representative
      const answer = await kovela.actions.linkOwnerclanOrders(storeId, orderNo, wanted)
      if (!answer.ok) {
        tell(view, answer.error.message, 'alert danger')
        return answer
      }
      const { linked, failed } = answer.data
      const reasons = new Map(failed.map(({ purchaseId, reason }) => [purchaseId, reason]))
      const others = wanted.filter((purchaseId) => !linked.includes(purchaseId))
      for (const purchaseId of linked) tell(view, `OC 주문 ${purchaseId}: 연결 ✓`, 'done')
      for (const purchaseId of others) {
        const reason = reasons.get(purchaseId) ?? NO_ANSWER
        tell(view, `OC 주문 ${purchaseId}: 실패 · ${reason}`, 'alert danger')
      }
      if (linked.length > 0) {
        view.settled()
        refreshStore(group)
      }
      if (others.length === 0) return answer
      const message = `${linked.length}건 연결 · ${others.length}건 실패 · 결과를 확인하세요.`
      return { ok: false, error: { code: 'OC_LINK_PARTIAL', message } }
    },
  }
}

const columns = ['선택', '주문시각', '상품/옵션·수량', '금액', '상태', '송장']

/** Purchases for the same recipient, to tick those that belong to the order. */
function candidateTable(
  candidates: readonly OwnerclanCandidate[],
  lines: readonly OrderLine[],
  tick: (purchaseId: string, isTicked: boolean) => void,
): HTMLElement {
  const itemKeys = new Set(lines.map((line) => deriveLumaroOrOwnerclanProductId(line.sellerProductCode)))
  const table = element('table', undefined, 'candidates')
  const head = element('tr')
  head.append(...columns.map((name) => element('th', name, name === '금액' ? 'amount' : undefined)))
  const body = element('tbody')
  for (const candidate of candidates) {
    const { purchaseId, products, amount, trackingNumber, shippingCompanyName } = candidate
    const box = element('input')
    box.type = 'checkbox'
    box.ariaLabel = `OC 주문 ${purchaseId} 선택`
    const goods = element('td', `OC ${purchaseId}`)
    if (products.some(({ itemKey }) => itemKeys.has(itemKey)))
      goods.append(' ', element('span', '같은 상품', 'chip'))
    goods.append(
      ...products.map(({ productName, itemKey, option, quantity }) =>
        element(
          'p',
          `${outside(productName || itemKey)} · ${outside(option || '옵션 없음')} · ${quantity}개`,
          'muted',
        ),
      ),
    )
    const shipment = trackingNumber ? `${shippingCompanyName ?? ''}\n${trackingNumber}`.trim() : '—'
    const row = element('tr')
    const first = element('td')
    first.append(box)
    row.append(
      first,
      element('td', orderDate(candidate.createdAt), 'digits'),
      goods,
      element('td', money(amount), 'amount digits'),
      element('td', ocStatusText(candidate.status)),
      element('td', shipment, 'shipment digits'),
    )
    box.addEventListener('change', () => {
      row.classList.toggle('ticked', box.checked)
      tick(purchaseId, box.checked)
    })
    row.addEventListener('click', ({ target }) => {
      if (target !== box) box.click()
    })
    body.append(row)
  }
  const heading = element('thead')
  heading.append(head)
  table.append(heading, body)
  return table
}
