import { autoCancelChip, autoOrderChip } from '../../../shared/automation/chips'
import {
  type FinalStatusChip,
  finalOrderStatus,
  type StepButton,
  stepButtons,
} from '../../../shared/orders/step-buttons'
import { marketActions, type MarketOrderAction } from '../../../shared/orders/actions/market-actions'
import type { OrderLine } from '../../../shared/orders/order-line'
import { lineFlags, type WorkGroup } from '../../../shared/orders/workboard'
import type { MarketOf } from '../actions/bulk-targets'
import { button, element } from '../../ui/elements'
import { ocStatusSuffix } from '../../ui/ownerclan-labels'
import { tag } from '../../ui/repaint'
import { orderDialogs } from '../order-dialogs'

/** The final states of an order that needs no more work. */
export function finalsOf({ flags, lines }: WorkGroup): FinalStatusChip[] {
  return flags.actionable ? [] : finalOrderStatus(lines.map(({ category }) => category))
}

/** The final states that the order's category doesn't tell already. */
function furtherFinals({ representative }: WorkGroup, finals: readonly FinalStatusChip[]) {
  const told = finalOrderStatus([representative.category]).map(({ label }) => label)
  return finals.filter(({ label }) => !told.includes(label))
}

/** The steps of an order side by side, or the claim that replaces them, with notes underneath. */
export function progressLines(group: WorkGroup, marketOf: MarketOf): HTMLElement[] {
  const { flags } = group
  const finals = finalsOf(group)
  const ended = finals.length > 0 && finals.every(({ tone }) => tone !== 'done')
  const steps = ended ? [] : stepButtons(flags)
  const chips = ended ? finals.map(finalChip) : []
  const line = element('div', undefined, 'steps in-row')
  line.append(...steps.map((step) => stepControl(step, group, marketOf)), ...chips)
  const notes = element('div', undefined, 'notes')
  notes.append(
    ...noteLine('order', [
      ...(ended ? [] : furtherFinals(group, finals).map(({ label }) => note(label))),
      ...automationNotes(group),
      ...unclearNotes(group, 'order'),
    ]),
    ...noteLine('confirm', [
      ...(finals.length > 0 ? [] : partlyConfirmed(group)),
      ...unclearNotes(group, 'confirm'),
    ]),
    ...noteLine('invoice', [...unclearNotes(group, 'invoice'), ...invoiceNotes(group, steps)]),
  )
  for (const one of [line, notes]) one.classList.toggle('laneless', ended || flags.claim !== undefined)
  return [line, notes]
}

function finalChip({ label, tone }: FinalStatusChip) {
  const chip = element('span', label, 'chip')
  chip.dataset.tone = tone
  return chip
}

function note(text: string, tone = '', title = '') {
  const made = element('span', text)
  made.dataset.tone = tone
  if (title) made.title = title
  return made
}

/** All notes of a step share one line: the row has no room for another. */
function noteLine(lane: StepButton['step'], notes: readonly HTMLElement[]): HTMLElement[] {
  if (notes.length === 0) return []
  const line = element('span', undefined, 'note cut')
  line.dataset.lane = lane
  line.append(...notes.flatMap((one, index) => (index === 0 ? [one] : [' · ', one])))
  line.title = line.textContent
  return [line]
}

function automationNotes({ lines }: WorkGroup) {
  // A short balance stands on the step itself.
  const orders = lines.flatMap(({ autoOrder }) => (autoOrder && !autoOrder.balanceShort ? autoOrder : []))
  const ordered = new Set(orders.flatMap((order) => autoOrderChip(order) ?? []))
  const cancelled = new Map<string, Set<string>>()
  for (const { autoCancel } of lines) {
    if (autoCancel === undefined) continue
    const text = autoCancelChip(autoCancel)
    const reasons = cancelled.get(text) ?? new Set()
    if (autoCancel.reason) reasons.add(autoCancel.reason)
    cancelled.set(text, reasons)
  }
  return [
    ...Array.from(ordered, (text) => note(text, text === '자동 발주됨' ? '' : 'warning')),
    ...Array.from(cancelled, ([text, reasons]) => note(text, '', [...reasons].join(' / '))),
  ]
}

/** The steps that are themselves actions on the marketplace. What is known of all others stands under the first step. */
const laneOf: { readonly [Action in MarketOrderAction]?: StepButton['step'] } = {
  confirm: 'confirm',
  dispatch: 'invoice',
}

/** Actions were sent, and nobody knows whether they arrived. */
function unclearNotes({ lines }: WorkGroup, lane: StepButton['step']) {
  const actions = new Set(lines.flatMap(({ unclearAction }) => unclearAction?.action ?? []))
  return Array.from(actions)
    .filter((action) => (laneOf[action] ?? 'order') === lane)
    .map((action) =>
      note('결과 확인 필요', 'warning', `${marketActions[action].name} 결과를 센터에서 확인하세요.`),
    )
}

function partlyConfirmed({ lines, flags }: WorkGroup) {
  const confirmed = lines.filter(({ placingOrderAt }) => placingOrderAt).length
  if (confirmed === 0 || flags.marketConfirmed) return []
  return [note(`발주확인 ✓ ${confirmed}/${lines.length}`, 'success')]
}

function invoiceNotes({ lines }: WorkGroup, steps: readonly StepButton[]) {
  const automatic = lines.some(
    ({ autoInvoice, invoiceNo }) => autoInvoice?.state === 'registered' && invoiceNo,
  )
  return [...steps.flatMap(({ subtitle }) => subtitle ?? []), ...(automatic ? ['자동'] : [])].map((text) =>
    note(text),
  )
}

function stepControl(step: StepButton, group: WorkGroup, marketOf: MarketOf): HTMLElement {
  const open = step.action && orderDialogs[step.action]
  const blocked = step.blockedReason !== undefined
  const look = step.danger ? 'danger' : step.warning ? 'warning' : step.primary ? 'next' : step.state
  if (open === undefined && !blocked) return stepBadge(step, group, look)
  const control = tag(
    button(step.label, () => open?.(group, marketOf(group.representative.storeId))),
    `${step.step} ${group.key}`,
  )
  control.className = 'step'
  control.dataset.lane = step.step
  control.dataset.look = look
  control.disabled = blocked
  control.title = step.blockedReason ?? ''
  return control
}

/** How far the purchase is. That of a cancelled line says nothing about what is still to be sent. */
function ocStatusOf(lines: readonly OrderLine[]) {
  const bought = lines.filter(({ ownerclan }) => ownerclan?.ocStatus)
  return (bought.find((line) => lineFlags(line).actionable) ?? bought[0])?.ownerclan?.ocStatus
}

function stepBadge(step: StepButton, { flags, lines }: WorkGroup, look: string) {
  const byHand = flags.supplierOrderState === 'manual'
  const isOrdered = step.step === 'order' && step.action === undefined
  const ocStatus = isOrdered && flags.supplier === 'ownerclan' && !byHand ? ocStatusOf(lines) : undefined
  // Beside a claim there is no room for more than the steps themselves.
  const suffix = flags.claim === undefined ? ocStatusSuffix(ocStatus) : ''
  const badge = element('span', step.label + suffix, 'step cut')
  badge.dataset.lane = step.step
  badge.dataset.look = step.blockedReason === undefined ? look : 'blocked'
  const memos = lines.flatMap(({ supplierManual }) => supplierManual?.memo || [])
  badge.title =
    step.blockedReason ??
    (step.step === 'order' && byHand ? memos.join(' / ') : ocStatus ? `OC 상태: ${ocStatus}` : '')
  return badge
}
