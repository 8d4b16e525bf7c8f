import { dueDay, type SortField } from '../../../shared/orders/order-view'
import type { OrderLine } from '../../../shared/orders/order-line'
import type { ShownOrder } from '../../../shared/orders/shown-orders'
import type { MarketOf } from '../actions/bulk-targets'
import { button, element } from '../../ui/elements'
import { tag } from '../../ui/repaint'
import { rowWindow } from '../../ui/lists/row-window'
import { orderRow, productOrderRow } from './order-row'
import { sortedBy, type Sorting } from '../board-view'

interface TableParts {
  marketOf: MarketOf
  sorting: () => Sorting
  sort: (sorting: Sorting) => void
  /** The focused order, and whether its details are open. */
  focused: () => { key?: string; open: boolean }
  choose: (group: ShownOrder) => void
  isTicked: (key: string) => boolean
  tick: (groups: readonly ShownOrder[], isTicked: boolean) => void
  /** Shows in place of the rows when there are none. */
  empty: HTMLElement
}

/** An order, or one product of an expanded order. */
interface Row {
  group: ShownOrder
  line?: OrderLine
}

type Column = [name: string, label: string, sortable?: [SortField, string][]]

const columns: readonly Column[] = [
  ['store', '스토어'],
  ['date', '', [['orderedAt', '주문일시']]],
  ['product', '상품·옵션·수량'],
  ['receiver', '수취인'],
  [
    'amount',
    '',
    [
      ['amount', '결제'],
      ['margin', '마진'],
    ],
  ],
  ['progress', '진행'],
  ['due', '', [['dueAt', '발송기한']]],
  ['info', '주문정보'],
]

export function orderTable({ marketOf, sorting, sort, focused, choose, isTicked, tick, empty }: TableParts) {
  const area = element('div', undefined, 'order-table row-window scroll')
  const table = element('table')
  table.role = 'table'
  table.ariaLabel = '주문 목록'
  const head = element('thead')
  const body = element('tbody')
  head.role = body.role = 'rowgroup'
  const headRow = element('tr')
  headRow.role = 'row'
  headRow.ariaRowIndex = '1'
  const sorters: { field: SortField; label: string; control: HTMLButtonElement; column: HTMLElement }[] = []
  const tickAll = element('input')
  tickAll.type = 'checkbox'
  tickAll.ariaLabel = '전체 선택'
  tickAll.addEventListener('change', () => tick(workable(), tickAll.checked))
  const tickColumn = element('th', undefined, 'tick')
  tickColumn.role = 'columnheader'
  tickColumn.append(tickAll)
  headRow.append(tickColumn)
  for (const [name, label, sortable = []] of columns) {
    const column = element('th', label, name)
    column.role = 'columnheader'
    for (const [field, text] of sortable) {
      const control = button(text, () => sort(sortedBy(field, sorting())))
      control.className = 'quiet'
      if (column.hasChildNodes()) column.append(' / ')
      column.append(control)
      sorters.push({ field, label: text, control, column })
    }
    headRow.append(column)
  }
  head.append(headRow)
  table.append(head, body)
  area.append(table, empty)

  let markedBefore = ''
  body.addEventListener('pointerdown', () => (markedBefore = markedText()))

  const unfolded = new Set<string>()
  let groups: readonly ShownOrder[] = []
  const workable = () => groups.filter(({ readAt }) => readAt === undefined)

  const rows = rowWindow<Row>(area, body, {
    key: ({ group, line }) => (line === undefined ? group.key : `${group.key} ${line.productOrderNo}`),
    height: ({ line }) => (line === undefined ? 48 : 28),
    signature: ({ group, line }) =>
      JSON.stringify(
        line ?? [
          group.lines,
          group.readAt,
          unfolded.has(group.key),
          group.dueAt !== undefined && dueDay(group.dueAt, Date.now()).label,
        ],
      ),
    draw({ group, line }) {
      if (line !== undefined) return productOrderRow(line)
      const row = orderRow(group, unfolded.has(group.key), {
        marketOf,
        toggle: () => unfold(group.key),
        tick: (ticked) => tick([group], ticked),
      })
      row.addEventListener('click', ({ target }) => {
        const ownControl = target instanceof Element && target.closest('button, input, select, summary, a')
        // The end of marking a text is a click too.
        if (!ownControl && markedText() === markedBefore) choose(group)
      })
      return tag(row, group.key)
    },
    mark(row, { group, line }, index) {
      row.ariaRowIndex = String(index + 2)
      if (line !== undefined) return
      const { key, open } = focused()
      row.ariaCurrent = key === group.key ? 'true' : null
      row.classList.toggle('open', open && key === group.key)
      const box = row.querySelector<HTMLInputElement>('.tick input')
      if (box !== null) box.checked = isTicked(group.key)
      row.classList.toggle('ticked', isTicked(group.key))
    },
    current: () => focused().key,
  })

  function unfold(key: string) {
    if (!unfolded.delete(key)) unfolded.add(key)
    show(groups, true)
  }

  function show(next: readonly ShownOrder[], keep: boolean) {
    groups = next
    const list = groups.flatMap((group): Row[] =>
      unfolded.has(group.key) ? [{ group }, ...group.lines.map((line) => ({ group, line }))] : [{ group }],
    )
    table.ariaRowCount = String(list.length + 1)
    rows.show(list, keep)
  }

  function showTickAll() {
    const all = workable()
    const ticked = all.filter(({ key }) => isTicked(key)).length
    tickAll.checked = ticked > 0 && ticked === all.length
    tickAll.indeterminate = ticked > 0 && ticked < all.length
  }

  function showSorting() {
    const { field: sorted, ascending } = sorting()
    for (const { field, label, control, column } of sorters) {
      const arrow = field !== sorted ? '' : ascending ? ' ↑' : ' ↓'
      control.textContent = label + arrow
      if (field === 'orderedAt' || field === 'dueAt') {
        column.ariaSort = field !== sorted ? 'none' : ascending ? 'ascending' : 'descending'
      }
    }
  }

  return {
    element: area,
    /** `keep` keeps the visible rows where they are. */
    update(next: readonly ShownOrder[], keep: boolean) {
      showSorting()
      show(next, keep)
      showTickAll()
      empty.hidden = next.length > 0
    },
    /** Updates the marks of the focused row and of the ticked ones. */
    refresh() {
      rows.refresh()
      showTickAll()
    },
    reveal: rows.reveal,
    /** The orders that can be seen, even if only in part. */
    inView: () => rows.inView().map(({ group }) => group),
    isScrolled: () => area.scrollTop > 0,
  }
}

const markedText = () => String(getSelection())
