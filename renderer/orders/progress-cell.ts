import { autoCancelChip, autoOrderChip } from '../../shared/automation/chips'
import {
  type FinalStatusChip,
  finalOrderStatus,
  type StepButton,
  stepButtons,
} from '../../shared/orders/step-buttons'
import type { WorkGroup } from '../../shared/orders/workboard'
import { button, element } from '../ui/elements'
import { ocStatusSuffix } from '../ui/ownerclan-labels'
import { tag } from '../ui/repaint'
import { orderDialogs } from './order-dialogs'

/** What became of an order without work. */
export function finalsOf({ flags, lines }: WorkGroup): FinalStatusChip[] {
  return flags.actionable ? [] : finalOrderStatus(lines.map(({ category }) => category))
}

/** The steps of an order side by side, each with its note beneath, or the claim that takes their place. */
export function progressCell(group: WorkGroup): HTMLElement {
  const { lines, flags } = group
  const finals = finalsOf(group)
  const ended = finals.length > 0 && finals.every(({ tone }) => tone !== 'done')
  const cell = element('div', undefined, flags.claim === undefined ? 'steps in-row' : 'steps claim in-row')
  const steps = ended ? [] : stepButtons(flags)
  const notes = steps.flatMap(({ step, subtitle }) => (subtitle === undefined ? [] : [note(subtitle, step)]))
  if (lines.some(({ autoInvoice, invoiceNo }) => autoInvoice?.state === 'registered' && invoiceNo)) {
    notes.push(note('자동', 'invoice'))
  }
  const chips = finals.map(({ label, tone }) => {
    if (!ended) return note(label, 'order', tone)
    const chip = element('span', label, 'chip')
    chip.dataset.tone = tone
    return chip
  })
  for (const text of new Set(
    lines.flatMap(({ autoOrder }) => (autoOrder && autoOrderChip(autoOrder)) ?? []),
  )) {
    notes.push(note(text, 'order', text === '자동 발주됨' ? '' : 'warning', text))
  }
  notes.push(...cancelNotes(group))
  const confirmed = lines.filter(({ placingOrderAt }) => placingOrderAt).length
  if (finals.length === 0 && confirmed > 0 && !flags.marketConfirmed) {
    notes.push(note(`발주확인 ✓ ${confirmed}/${lines.length}`, 'confirm', 'success'))
  }
  cell.append(...steps.map((step) => stepControl(step, group)), ...chips, ...notes)
  return cell
}

/** Stands on the second line, under its step. */
function note(text: string, lane: StepButton['step'], tone = '', title = '') {
  const made = element('span', text, 'note cut')
  made.dataset.lane = lane
  made.dataset.tone = tone
  made.title = title
  return made
}

function cancelNotes({ lines }: WorkGroup) {
  const reasons = new Map<string, Set<string>>()
  for (const { autoCancel } of lines) {
    if (autoCancel === undefined) continue
    const text = autoCancelChip(autoCancel)
    const known = reasons.get(text) ?? new Set()
    if (autoCancel.reason) known.add(autoCancel.reason)
    reasons.set(text, known)
  }
  return Array.from(reasons, ([text, known]) => note(text, 'order', '', [...known].join(' / ')))
}

function stepControl(step: StepButton, group: WorkGroup): HTMLElement {
  const open = step.action && orderDialogs[step.action]
  const blocked = step.blockedReason !== undefined && orderDialogs['register-invoice'] !== undefined
  const look = step.danger ? 'danger' : step.warning ? 'warning' : step.primary ? 'next' : step.state
  if (open === undefined && !blocked) return stepBadge(step, group, look)
  const control = tag(
    button(step.label, () => open?.(group)),
    `${step.step} ${group.key}`,
  )
  control.className = 'step'
  control.dataset.lane = step.step
  control.dataset.look = look
  control.disabled = blocked
  control.title = step.blockedReason ?? ''
  return control
}

function stepBadge(step: StepButton, { flags, lines }: WorkGroup, look: string) {
  const byHand = flags.supplierOrderState === 'manual'
  const ocStatus =
    step.step === 'order' && flags.supplier === 'ownerclan' && !byHand
      ? lines.find(({ ownerclan }) => ownerclan?.ocStatus)?.ownerclan?.ocStatus
      : undefined
  const badge = element('span', step.label + ocStatusSuffix(ocStatus), 'step')
  badge.dataset.lane = step.step
  badge.dataset.look = step.blockedReason === undefined ? look : 'blocked'
  const memos = lines.flatMap(({ supplierManual }) => supplierManual?.memo || [])
  badge.title =
    step.blockedReason ??
    (step.step === 'order' && byHand ? memos.join(' / ') : ocStatus ? `OC 상태: ${ocStatus}` : '')
  return badge
}
