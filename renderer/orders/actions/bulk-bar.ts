import type { WorkGroup } from '../../../shared/orders/workboard'
import { button, element } from '../../ui/elements'
import { type BulkAction, bulkActions, type BulkPlan, bulkTargets, type MarketOf } from './bulk-targets'

/** What can be done with all ticked orders at once, each with the number of orders it would take. */
export function bulkBar(
  marketOf: MarketOf,
  start: (action: BulkAction, plan: BulkPlan) => void,
  untickAll: () => void,
) {
  const bar = element('div', undefined, 'bulk-bar')
  bar.role = 'group'
  bar.ariaLabel = '선택한 주문'
  const count = element('strong')
  const left = element('span', undefined, 'muted')
  const untick = button('선택 해제', untickAll)
  untick.className = 'quiet'
  let chosen: readonly WorkGroup[] = []
  const planOf = ({ kind }: BulkAction) => bulkTargets(kind, chosen, marketOf)
  const buttons = bulkActions.map((action) => ({
    action,
    control: button('', () => start(action, planOf(action))),
  }))
  bar.append(count, left, ...buttons.map(({ control }) => control), untick)
  bar.hidden = true
  return {
    element: bar,
    /** `unseen` is the number of ticked orders that a filter hides: nothing is done with what the seller can't see. */
    update(next: readonly WorkGroup[], unseen: number) {
      chosen = next
      bar.hidden = chosen.length + unseen === 0
      if (bar.hidden) return
      count.textContent = `선택 ${chosen.length}건`
      left.hidden = unseen === 0
      left.textContent = `목록에 없는 ${unseen}건 제외`
      for (const { action, control } of buttons) {
        const targets = planOf(action).targets.length
        control.textContent = `${action.label} ${targets}`
        control.disabled = targets === 0
        control.title = targets === 0 ? action.empty : `${targets}개 주문 대상 확인`
      }
    },
  }
}
