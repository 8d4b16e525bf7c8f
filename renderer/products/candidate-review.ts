import type { IpcResult } from '../../shared/bridge-contract'
import { modal } from '../ui/dialogs/work-dialog'
import { element } from '../ui/elements'
import { figure } from '../ui/formats'
import { rowWindow } from '../ui/lists/row-window'
import { SETTLE_MS } from '../ui/settle'

interface ReviewColumn<Item> {
  title: string
  value: (item: Item) => string
  /** Digits, at the right edge. */
  isFigure?: true
  /** By default the column takes the rest. */
  width?: string
}

interface CandidateReview<Item> {
  title: string
  /** The store and what was asked for. */
  meta: string
  facts: readonly string[]
  notes?: readonly HTMLElement[]
  alert?: string
  /** What stands below the product's name. */
  columns: readonly ReviewColumn<Item>[]
  items: readonly Item[]
  id: (item: Item) => string
  name: (item: Item) => string
  submitLabel: (count: number) => string
  submit: (ids: string[]) => Promise<IpcResult>
  success: string
  danger?: boolean
}

/** Two lines: the name has the first one for itself, since it decides what is chosen. */
const ROW_HEIGHT = 48
/** A longer list can be searched. */
const SHORT_LIST = 20

/** Shows the products before anything is done to them. All are chosen at first; the main button starts the work. */
export function openCandidateReview<Item>(review: CandidateReview<Item>): void {
  const { items, id, name, columns } = review
  // It opens when a search of up to a minute has ended.
  const view = modal(review.title, { wide: true, meta: review.meta, settleMs: SETTLE_MS })
  view.dialog.classList.add('candidate-review')
  const chosen = new Set(items.map(id))
  let shown = items

  const facts = element('ul', undefined, 'facts')
  facts.append(...review.facts.map((fact) => element('li', fact, 'chip')))
  view.body.append(facts, ...(review.notes ?? []))
  if (review.alert !== undefined) {
    view.body.append(element('p', review.alert, review.danger ? 'alert danger' : 'alert'))
  }

  const search = element('input')
  search.type = 'search'
  search.placeholder = search.ariaLabel = '상품명 찾기'
  search.addEventListener('input', () => {
    const words = search.value.trim().toLowerCase()
    shown = items.filter((item) => name(item).toLowerCase().includes(words))
    rows.show(shown, false)
    sync()
  })
  if (items.length > SHORT_LIST) view.body.append(search)

  const area = element('div', undefined, 'review-rows row-window scroll')
  area.style.setProperty(
    '--columns',
    ['16px', ...columns.map(({ width }) => width ?? 'minmax(0, 1fr)')].join(' '),
  )
  const table = element('table')
  table.role = 'table'
  table.ariaLabel = review.title
  table.ariaRowCount = String(items.length + 1)
  const head = element('thead')
  const body = element('tbody')
  head.role = body.role = 'rowgroup'
  const headRow = element('tr')
  headRow.role = 'row'
  const all = element('input')
  all.type = 'checkbox'
  all.ariaLabel = '전체 선택'
  all.addEventListener('change', () => {
    for (const item of shown) choose(item, all.checked)
    sync()
  })
  const allCell = element('th')
  allCell.append(all)
  headRow.append(
    allCell,
    element('th', '상품명', 'name'),
    ...columns.map(({ title, isFigure }) => element('th', title, isFigure && 'figure')),
  )
  for (const cell of headRow.cells) cell.role = 'columnheader'
  head.append(headRow)
  table.append(head, body)
  area.append(table)
  view.body.append(area)

  const rows = rowWindow<Item>(area, body, {
    key: id,
    height: () => ROW_HEIGHT,
    signature: () => '',
    draw: rowOf,
    mark(row, item, index) {
      row.ariaRowIndex = String(index + 2)
      const isChosen = chosen.has(id(item))
      row.classList.toggle('left-out', !isChosen)
      const box = row.querySelector('input')
      if (box !== null) box.checked = isChosen
    },
  })

  function rowOf(item: Item) {
    const row = element('tr')
    row.role = 'row'
    const box = element('input')
    box.type = 'checkbox'
    box.ariaLabel = `${name(item)} 선택`
    const tick = element('td')
    tick.append(box)
    const cells = [
      element('td', name(item), 'name cut'),
      ...columns.map(({ value, isFigure }) => element('td', value(item), isFigure ? 'figure cut' : 'cut')),
    ]
    for (const cell of cells) cell.title = cell.textContent
    row.append(tick, ...cells)
    for (const cell of row.cells) cell.role = 'cell'
    row.addEventListener('click', ({ target }) => {
      // The box has changed by itself already.
      if (!view.body.disabled) choose(item, target === box ? box.checked : !chosen.has(id(item)))
      sync()
    })
    return row
  }

  function choose(item: Item, isChosen: boolean) {
    if (isChosen) chosen.add(id(item))
    else chosen.delete(id(item))
  }

  const count = element('span')
  count.role = 'status'
  view.auxiliary.append(count)
  const submit = view.submit(
    '',
    () => {
      const ids = items.map(id).filter((one) => chosen.has(one))
      if (ids.length > 0) void view.execute(() => review.submit(ids), undefined, review.success)
    },
    review.danger,
  )

  function sync() {
    rows.refresh()
    const ticked = shown.filter((item) => chosen.has(id(item))).length
    all.checked = shown.length > 0 && ticked === shown.length
    all.indeterminate = ticked > 0 && ticked < shown.length
    const unseen = chosen.size - ticked
    const others = unseen > 0 ? ` · 지금 안 보이는 ${figure(unseen)}개 포함` : ''
    count.textContent = `${figure(items.length)}개 중 ${figure(chosen.size)}개 선택${others}`
    // Whoever has searched for a few may take them for all that is chosen.
    count.className = unseen > 0 ? 'warning' : 'muted'
    submit.textContent = review.submitLabel(chosen.size)
    submit.disabled = chosen.size === 0
  }
  rows.show(shown, false)
  sync()
}
