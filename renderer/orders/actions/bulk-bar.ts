import type { WorkGroup } from '../../../shared/orders/workboard'
import { button, element } from '../../ui/elements'
import { type BulkAction, bulkActions, bulkTargets } from './bulk-targets'

/** What can be done with all ticked orders at once, each with the number of orders it would take. */
export function bulkBar(start: (action: BulkAction, chosen: readonly WorkGroup[]) => void) {
  const bar = element('div', undefined, 'bulk-bar')
  bar.role = 'group'
  bar.ariaLabel = '선택한 주문'
  const count = element('strong')
  let chosen: readonly WorkGroup[] = []
  const buttons = bulkActions.map((action) => ({ action, control: button('', () => start(action, chosen)) }))
  bar.append(count, ...buttons.map(({ control }) => control))
  bar.hidden = true
  return {
    element: bar,
    update(next: readonly WorkGroup[]) {
      chosen = next
      bar.hidden = chosen.length === 0
      if (bar.hidden) return
      count.textContent = `선택 ${chosen.length}건`
      for (const { action, control } of buttons) {
        const targets = bulkTargets(action.kind, chosen).targets.length
        control.textContent = `${action.label} ${targets}`
        control.disabled = targets === 0
        control.title = targets === 0 ? action.empty : `${targets}개 주문 대상 확인`
      }
    },
  }
}
