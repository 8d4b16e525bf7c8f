import { outside } from '../../../shared/base/outside-text'
import { autoOrderChip } from '../../../shared/automation/chips'
import type { OrderLine } from '../../../shared/orders/order-line'
import { dueDay } from '../../../shared/orders/order-view'
import type { ShownOrder } from '../../../shared/orders/shown-orders'
import { lineFlags, type WorkGroup } from '../../../shared/orders/workboard'
import type { MarketOf } from '../actions/bulk-targets'
import { button, element } from '../../ui/elements'
import { money, orderDate } from '../../ui/formats'
import { tag } from '../../ui/repaint'
import { lineText } from '../line-text'
import { showOrderInfo } from '../order-dialogs'
import { finalsOf, progressLines } from './progress-cell'

interface RowActions {
  marketOf: MarketOf
  toggle: () => void
  tick: (isTicked: boolean) => void
}

/** An order in one row of two text lines. */
export function orderRow(
  group: ShownOrder,
  expanded: boolean,
  { marketOf, toggle, tick }: RowActions,
): HTMLElement {
  const { representative, dueAt, lines, readAt } = group
  const isEarlier = readAt !== undefined
  const row = tableRow('order-row')
  row.tabIndex = -1
  // Screen readers read this when the row gets the focus.
  row.ariaLabel = [representative.receiverName, lines[0]?.productName].filter(Boolean).join(', ')
  const finals = finalsOf(group)
  row.classList.toggle('finished', finals.length > 0)
  row.classList.toggle('closed', finals.length > 0 && finals.every(({ tone }) => tone === 'closed'))
  row.classList.toggle('earlier', isEarlier)
  const due = dueAt === undefined ? undefined : dueDay(dueAt, Date.now())
  const deadline = element('span', due?.label ?? '—')
  if (due?.tone) deadline.dataset.tone = due.tone
  const info = tag(
    button('주문정보', () => showOrderInfo(group)),
    `info ${group.key}`,
  )
  info.className = 'quiet'
  info.ariaLabel = `주문정보 ${representative.orderNo}`
  const box = tag(element('input'), `tick ${group.key}`)
  box.type = 'checkbox'
  box.ariaLabel = `${representative.orderNo} 선택`
  box.addEventListener('change', () => tick(box.checked))
  box.disabled = isEarlier
  row.append(
    cell('tick', box),
    cell('store', cutText(representative.storeTitle)),
    cell('date', element('span', orderDate(group.orderedAt), 'digits')),
    productCell(group, expanded, toggle),
    cell('receiver', cutText(representative.receiverName || '—')),
    amountCell(group),
    cell('progress', ...(isEarlier ? earlierLines(readAt) : progressLines(group, marketOf))),
    cell('due', deadline),
    cell('info', ...(isEarlier ? [] : [info])),
  )
  return row
}

/** In place of the steps, which can be taken again once the store was read. */
const earlierLines = (readAt: number) => [
  element('div', '지금은 처리할 수 없음', 'cut'),
  element('div', `${orderDate(readAt)}에 읽은 상태`, 'second cut'),
]

function productCell({ key, representative, lines }: WorkGroup, expanded: boolean, toggle: () => void) {
  const [first] = lines
  const name = cutText(first?.productName ?? '')
  name.classList.add('name')
  const heading = element('div', undefined, 'heading')
  heading.append(name)
  if (lines.length > 1) {
    const opener = tag(button(expanded ? '▾' : '▸', toggle), `expand ${key}`)
    opener.className = 'quiet expand'
    opener.ariaLabel = '상품주문 펼치기'
    opener.ariaExpanded = String(expanded)
    heading.prepend(opener)
    heading.append(element('span', ` 외 ${lines.length - 1}건`, 'name'))
  }
  const pieces = lines.reduce((sum, { quantity }) => sum + quantity, 0)
  const note = cutText(`${representative.category} · ${outside(first?.option || '옵션 없음')} · ${pieces}개`)
  note.classList.add('second')
  return cell('product', heading, note)
}

function amountCell({ amount, margin }: WorkGroup) {
  const text = `${margin?.basis === 'expected' ? '예상 ' : ''}마진 ${money(margin?.value)}`
  const second = element('div', text, 'second')
  if ((margin?.value ?? 0) < 0) second.dataset.tone = 'danger'
  return cell('amount', element('div', money(amount), 'name'), second)
}

/** One product of an expanded order. */
export function productOrderRow(line: OrderLine): HTMLElement {
  const { marketConfirmed, invoiceRegistered } = lineFlags(line)
  const marks = [...(marketConfirmed ? ['발주확인 ✓'] : []), ...(invoiceRegistered ? ['송장 ✓'] : [])]
  const row = tableRow('product-order-row')
  const whole = cell('whole', cutText([lineText(line), ...marks].join(' · ')))
  whole.colSpan = 9
  const chip = line.autoOrder && autoOrderChip(line.autoOrder)
  if (chip) whole.append(element('span', chip, 'chip'))
  row.append(whole)
  return row
}

function cutText(text: string) {
  const made = element('span', text, 'cut')
  made.title = text
  return made
}

/* `display: grid` takes away the meaning of table elements for screen readers; the roles restore it. */
function tableRow(className: string) {
  const row = element('tr', undefined, className)
  row.role = 'row'
  return row
}

function cell(name: string, ...content: HTMLElement[]) {
  const made = element('td', undefined, name)
  made.role = 'cell'
  made.append(...content)
  return made
}
