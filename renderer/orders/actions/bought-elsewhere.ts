import type { OrderLine } from '../../../shared/orders/order-line'
import { entryOf } from '../../../shared/stores/per-store'
import { ask } from '../../ui/bridge'
import { element } from '../../ui/elements'

/**
 * Marks of what was bought elsewhere stay on this computer. When another one buys new orders by itself, it would buy these
 * lines as well, unless they are confirmed.
 */
export async function warningOfSecondPurchase(lines: readonly OrderLine[]): Promise<HTMLElement[]> {
  const open = lines.find(({ placingOrderAt }) => !placingOrderAt)
  if (open === undefined) return []
  const [lease, settings] = await Promise.all([
    ask(kovela.automation.status()),
    ask(kovela.app.getSettings()),
  ])
  const buysAlone = settings.ok && entryOf(settings.data.autoOrderStores, open.storeId)?.enabled
  if (!buysAlone || !lease.ok || lease.data.isOwner) return []
  const text =
    '자동 발주를 하는 다른 PC는 이 표시를 모릅니다. 같은 주문을 또 발주하지 않도록 발주확인도 바로 하세요.'
  return [element('p', text, 'alert warning')]
}
