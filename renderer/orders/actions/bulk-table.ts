import { isLineAction, type LineActionId, marketActions } from '../../../shared/orders/actions/market-actions'
import { element } from '../../ui/elements'
import { inSlices } from '../../ui/lists/slices'
import type { BulkKind, BulkTarget } from './bulk-targets'
import type { OutcomeState } from './line-outcomes'

const words: Record<OutcomeState, string> = {
  done: '성공',
  failed: '실패',
  uncertain: '확인 필요',
  skipped: '건너뜀',
}

const firstTexts: Record<Exclude<BulkKind, LineActionId>, (target: BulkTarget) => string> = {
  oc: () => '미리보기 확인 중…',
  invoice: ({ lines }) =>
    lines.some(({ placingOrderAt }) => !placingOrderAt) ? '발주확인 후 송장 등록' : '송장 등록 필요',
  copy: () => '복사 대기',
}

const firstText = (kind: BulkKind, target: BulkTarget) =>
  isLineAction(kind) ? `${marketActions[kind].name} 필요` : firstTexts[kind](target)

/** The browser lays out the rows of a group only when the group comes into view. */
const GROUP = 25

const columns = ['스토어', '주문번호', '상품', '수량', '수취인', '상태']

/** The orders of a run, each with what has become of it. */
export function bulkTable(kind: BulkKind, label: string, targets: readonly BulkTarget[]) {
  const table = element('table', undefined, 'bulk-table')
  table.role = 'table'
  table.ariaLabel = `${label} 대상`
  const head = element('thead')
  head.role = 'rowgroup'
  let body: HTMLElement | undefined
  head.append(tableRow(columns.map((name) => cell('th', name))))
  table.append(head)
  const rows = new Map<BulkTarget, ReturnType<typeof targetRow>>()
  const drawn = inSlices(targets, (target) => {
    const made = targetRow(target, firstText(kind, target))
    if (body === undefined || body.childElementCount === GROUP) {
      body = element('tbody')
      body.role = 'rowgroup'
      table.append(body)
    }
    rows.set(target, made)
    body.append(made.row)
  })
  return {
    element: table,
    /** Wait for it before you say something: a long list is drawn in pieces. */
    drawn,
    /** Replaces what is said of the order until now. */
    say(target: BulkTarget, text: string, caution = false) {
      const found = rows.get(target)
      if (found === undefined) return
      found.status.textContent = text
      found.status.dataset.tone = caution ? 'uncertain' : ''
      found.row.classList.toggle('reported', caution)
    },
    /** Adds an outcome. The first one replaces what was said before. */
    report(target: BulkTarget, state: OutcomeState, reason: string, productOrderNo?: string) {
      const found = rows.get(target)
      if (found === undefined) return
      const { row, status } = found
      if (status.childElementCount === 0) status.replaceChildren()
      status.dataset.tone = ''
      row.classList.add('reported')
      const parts = [...(productOrderNo ? [`상품주문 ${productOrderNo}`] : []), words[state], reason]
      const line = element('p', parts.filter(Boolean).join(' · '))
      line.dataset.tone = state
      status.append(line)
    },
  }
}

function targetRow({ lines, group }: BulkTarget, text: string) {
  const { storeTitle, orderNo, receiverName } = lines[0] ?? group.representative
  const names = lines.map(({ productName }) => productName)
  const status = cell('td', text)
  status.className = 'status'
  const quantity = cell('td', String(lines.reduce((sum, line) => sum + line.quantity, 0)))
  const product = `${names[0] ?? ''}${names.length > 1 ? ` 외 ${names.length - 1}건` : ''}`
  const row = tableRow([
    cell('td', storeTitle, storeTitle),
    cell('td', orderNo, orderNo),
    cell('td', product, names.join(' / ')),
    quantity,
    cell('td', receiverName || '—'),
    status,
  ])
  return { row, status }
}

/* `display: grid` takes away the meaning of table elements for screen readers; the roles restore it. */
function tableRow(cells: readonly HTMLElement[]) {
  const row = element('tr')
  row.role = 'row'
  row.append(...cells)
  return row
}

function cell(kind: 'th' | 'td', text: string, title?: string) {
  const made = element(kind, text)
  made.role = kind === 'th' ? 'columnheader' : 'cell'
  if (title !== undefined) made.title = title
  return made
}
