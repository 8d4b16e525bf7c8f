import {
  cutCounters,
  type StatusCounts,
  statusFilters,
  unlistedClaims,
} from '../../shared/orders/order-status'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import { type OrderBoardSelection, type WorkCounts, workFilters } from '../../shared/orders/workboard'
import { button, element } from '../ui/elements'
import { figure } from '../ui/formats'
import { markTabs } from '../ui/hooks'

type Choose = (selection: OrderBoardSelection) => void

/** The work filters, each with a large count. */
export function workChips(choose: Choose) {
  const row = element('div', undefined, 'work-chips')
  markTabs(row)
  const chips = workFilters.map(({ id, label }) => {
    const count = element('strong')
    const chip = button('', () => choose({ kind: 'work', id }))
    chip.append(element('span', label), ' ', count)
    if (id === 'review') chip.dataset.tone = 'warning'
    row.append(chip)
    return { id, chip, count }
  })
  return {
    element: row,
    /** `counts` is missing while no store was ever read. */
    update(counts: WorkCounts | undefined, selection: OrderBoardSelection) {
      for (const { id, chip, count } of chips) {
        count.textContent = figure(counts?.[id])
        chip.ariaPressed = String(selection.kind === 'work' && selection.id === id)
        chip.classList.toggle('zero', !counts?.[id])
      }
    },
  }
}

const LATE = '센터 전체 발송지연 건수 · 조회 기간 목록과 범위가 다를 수 있습니다.'
const CUT = '끝난 주문이 많은 스토어는 최근 주문만 셉니다.'

/** The status filters with their counts, in one line. */
export function statusCounters(choose: Choose) {
  const line = element('div', undefined, 'status-counters')
  line.role = 'group'
  line.ariaLabel = '주문 현황'
  markTabs(line)
  const counters = statusFilters.map(({ id, label, separator }) => {
    if (separator) {
      const divider = element('span', '|', 'divider')
      divider.ariaHidden = 'true'
      line.append(divider)
    }
    const count = element('strong')
    const counter = button('', () => choose({ kind: 'status', id }))
    counter.className = 'quiet'
    counter.append(`${label} `, count)
    if (id === 'late') counter.dataset.tone = 'danger'
    line.append(counter)
    return { id, counter, count }
  })
  return {
    element: line,
    /** `storeId`: the store that the counts are about, or empty for all. */
    update(
      counts: StatusCounts,
      selection: OrderBoardSelection,
      snapshot: OrdersSnapshot | undefined,
      storeId: string,
    ) {
      const cut = cutCounters(snapshot, storeId)
      for (const { id, counter, count } of counters) {
        const isCut = cut.has(id) && counts[id] !== undefined
        count.textContent = `${figure(counts[id])}${isCut ? '+' : ''}`
        counter.title = id === 'late' ? LATE : isCut ? CUT : (unlistedClaims(snapshot, id, storeId) ?? '')
        counter.ariaPressed = String(selection.kind === 'status' && selection.id === id)
        counter.classList.toggle('zero', !counts[id])
      }
    },
  }
}
