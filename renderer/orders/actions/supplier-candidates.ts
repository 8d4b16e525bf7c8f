import { outside } from '../../../shared/base/outside-text'
import type { OrderLine } from '../../../shared/orders/order-line'
import type { OwnerclanCandidate } from '../../../shared/ownerclan/match-record'
import { deriveLumaroOrOwnerclanProductId } from '../../../shared/ownerclan/product-code'
import { element } from '../../ui/elements'
import { money, orderDate } from '../../ui/formats'
import { ocStatuses } from '../../ui/ownerclan-labels'

const columns = ['선택', '주문시각', '상품/옵션·수량', '금액', '상태', '송장']

/** Purchases for the same recipient, to tick those that belong to the order. */
export function candidateTable(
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
      element('td', statusText(candidate.status)),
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

const statusText = (status: string) =>
  status === '' ? '—' : (Object.hasOwn(ocStatuses, status) ? ocStatuses[status] : status) || '발주됨'
