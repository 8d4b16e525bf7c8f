/*
 * Opens the dialogs in which the seller approves a cancellation or decides on a return or
 * exchange. Both start from claimFrame, which picks the lines of the claim, lists them and adds
 * warnings about goods bought from the supplier. An approval that meets a doubt ends without
 * approving and opens the dialog again with that doubt, and the next attempt then carries the
 * seller's consent. A decision that can't be taken here turns into a button that opens the
 * marketplace's center.
 */
import type { IpcResult } from '../../../shared/bridge-contract'
import { hasLeft } from '../../../shared/automation/auto-cancel'
import { type MarketplaceType, marketplaces } from '../../../shared/market/marketplace'
import type { ClaimDecision } from '../../../shared/orders/actions/action-results'
import { CANCEL_DOUBTFUL, SENT_ALREADY } from '../../../shared/orders/actions/cancellation'
import { decidesClaims } from '../../../shared/orders/actions/claim-decision'
import { actionLabels, type ClaimStep } from '../../../shared/orders/next-actions'
import type { OrderLine } from '../../../shared/orders/order-line'
import { lineFlags, type WorkGroup } from '../../../shared/orders/workboard'
import { ask } from '../../ui/bridge'
import { element } from '../../ui/elements'
import { field } from '../../ui/fields'
import { SETTLE_MS } from '../../ui/settle'
import { lineOutcomes } from './line-outcomes'
import { cautionIfUnclear, openCenter, popup, refreshStore } from './order-popup'

/**
 * Serves both a call that was lost and single lines whose result the answer doesn't tell.
 */
const CHECK_CENTER = '취소 승인 결과를 확인하지 못했습니다. 센터에서 처리 상태를 확인하세요.'

const COLLECTED = '수거가 끝났습니다. 환불이나 교환 상품 발송은 판매자센터에서 처리하세요.'

/**
 * The order counts: a select starts on its first option, so approval is preselected unless the
 * claim is being collected.
 */
const decisions: readonly [ClaimDecision, string][] = [
  ['approve', '승인'],
  ['reject', '거부'],
  ['collect-done', '수거완료'],
]

/** Approves a buyer's cancellation. `doubt`: what the supplier says against it now, which the board didn't know. */
export function cancelDialog(group: WorkGroup, doubt?: string): void {
  const { view, lines } = claimFrame(group, 'approve-cancel', doubt)
  const numbers = lines.map(({ productOrderNo }) => productOrderNo)
  const { storeId } = group.representative
  // A dialog opened with a doubt has shown it to the seller, so its attempt goes out as confirmed.
  // A line for which hasLeft holds has the same effect on the first attempt.
  const options = { confirmSent: doubt !== undefined || lines.some(hasLeft) }
  // Carries the doubt from approve() to the submit handler, which reads it once execute is
  // through.
  let found: string | undefined
  async function approve(): Promise<IpcResult> {
    // A rejected call becomes an ordinary failed result, so the code below has one shape to
    // handle.
    const lost = { ok: false, error: { code: 'CENTER_CANCEL', message: CHECK_CENTER } } as const
    const answer = await kovela.actions.approveCancel(storeId, numbers, options).catch(() => lost)
    // Leaves before the refresh, since nothing was approved. The message of the answer goes to the
    // next dialog, and this one just says that the approval is still open.
    if (!answer.ok && answer.error.code === CANCEL_DOUBTFUL) {
      found = answer.error.message
      return { ok: false, error: { code: CANCEL_DOUBTFUL, message: '아직 승인하지 않았습니다.' } }
    }
    // Runs for failed and lost calls too, because the marketplace may have approved something
    // nevertheless.
    refreshStore(group)
    if (!answer.ok) return answer
    const { approved, failed, uncertain, skipped } = answer.data
    const outcomes = lineOutcomes(
      numbers,
      { done: approved, failed, uncertain, skipped },
      { state: 'uncertain', reason: CHECK_CENTER },
    )
    // Goes state by state, not in the order of the lines, so the first entry is the gravest. With
    // one line done, one uncertain and one failed, the failed one comes first and the message
    // reads 1/3 with its reason.
    const open = (['failed', 'uncertain', 'skipped'] as const).flatMap((state) =>
      outcomes.filter((outcome) => outcome.state === state),
    )
    const [worst] = open
    if (worst === undefined) return answer
    const message = `취소 승인 ${numbers.length - open.length}/${numbers.length}건 · ${worst.reason}`
    return { ok: false, error: { code: 'CANCEL_PARTIAL', message } }
  }
  const label = doubt === undefined ? '취소 승인' : '그래도 취소 승인'
  const submit = view.submit(
    label,
    async () => {
      await view.execute(approve)
      // Happens after the attempt has ended. A further doubt in the new dialog would open yet
      // another one.
      if (found !== undefined) cancelDialog(group, found)
    },
    true,
  )
  // No line of the order has this claim and is still open to action.
  submit.disabled = numbers.length === 0
}

/** Decides on a buyer's return or exchange. */
export function decisionDialog(
  group: WorkGroup,
  action: 'handle-return' | 'handle-exchange',
  market: MarketplaceType = 'naver',
): void {
  const { view, lines } = claimFrame(group, action)
  const [name, claim] =
    action === 'handle-return' ? (['반품', 'RETURN'] as const) : (['교환', 'EXCHANGE'] as const)
  // Makes the dialog a signpost to the center. The callback uses `open` itself, which is assigned
  // by the time a click runs it.
  const leaveToCenter = (text: string) => {
    view.body.append(element('p', text, 'alert warning'))
    view.auxiliary.replaceChildren()
    view.leave.textContent = '닫기'
    const open = view.submit(actionLabels['open-center'], () => openCenter(open, group, claim))
  }
  // Comes before the question of the market: collected goods are left to the center even where
  // claims can be decided here.
  if (group.flags.claimStep === 'collected') {
    leaveToCenter(COLLECTED)
    return
  }
  if (!decidesClaims[market]) {
    leaveToCenter(`${name} 요청은 ${marketplaces[market].center}에서 직접 처리하세요.`)
    return
  }
  const choice = element('select')
  choice.append(...decisions.map(([value, label]) => new Option(label, value)))
  // What was approved is waited for next.
  if (group.flags.claimStep === 'collecting') choice.value = 'collect-done'
  view.body.append(field('처리 방법', choice))
  const { storeId } = group.representative
  // Reads the choice at the moment of sending. "Collected" goes to the lines being collected, the
  // other two decisions to lines that have no claim step yet.
  const decide = () => {
    const numbers = numbersAt(choice.value === 'collect-done' ? 'collecting' : undefined, lines)
    return action === 'handle-return'
      ? kovela.actions.handleReturn(storeId, numbers, choice.value)
      : kovela.actions.handleExchange(storeId, numbers, choice.value)
  }
  const submit = view.submit(actionLabels[action], () =>
    view.execute(
      () => ask(decide()),
      () => refreshStore(group),
    ),
  )
  submit.disabled = lines.length === 0
}

/** The marketplace takes a decision for all lines or none, and the buyer may have sent back one of them before. */
function numbersAt(step: ClaimStep | undefined, lines: readonly OrderLine[]): string[] {
  // Falls back to all lines if none is at the step. With steps undefined, undefined and
  // 'collecting', an approval sends the first two numbers and "collected" the third.
  const fitting = lines.filter((line) => lineFlags(line).claimStep === step)
  return (fitting.length > 0 ? fitting : lines).map(({ productOrderNo }) => productOrderNo)
}

/** Shows the claim's lines. An order may hold lines with another claim, or one that is over, which are left alone. */
function claimFrame(
  group: WorkGroup,
  action: 'approve-cancel' | 'handle-return' | 'handle-exchange',
  doubt?: string,
) {
  const { claim } = group.flags
  // Without the check for undefined, an order without a claim would match its unclaimed lines, as
  // both sides would be undefined.
  const lines = group.lines.filter((line) => {
    const flags = lineFlags(line)
    return claim !== undefined && flags.claim === claim && flags.actionable
  })
  // A dialog with a doubt can open by itself right after an attempt, not by a click of the seller,
  // and gets SETTLE_MS where others get 0.
  const view = popup(group, action, undefined, doubt === undefined ? 0 : SETTLE_MS)
  const list = element('ul', undefined, 'order-products scroll')
  for (const { productOrderNo, productName, category, claimReason } of lines) {
    const item = element('li')
    const name = element('p', `상품주문 ${productOrderNo} · ${productName}`, 'cut')
    name.title = name.textContent
    item.append(name, element('p', `${category} · 사유: ${claimReason || '조회 정보 없음'}`, 'muted'))
    list.append(item)
  }
  view.body.append(list, ...cautionIfUnclear(lines, 'cancel'))
  // Lines often share a reason; the set shows it once, and lines without an automatic attempt add
  // nothing.
  const reasons = new Set(lines.flatMap(({ autoCancel }) => autoCancel?.reason ?? []))
  for (const reason of action === 'approve-cancel' ? reasons : []) {
    view.body.append(element('p', `마지막 자동 취소: ${reason}`, 'muted small-text'))
  }
  const isBought = group.actions.warnings.includes('oc-cancel-needed')
  // A doubt takes the place of the general advice, as it is the newer word from the supplier.
  const advice = doubt ?? (isBought ? supplierAdvice(action, lines.some(hasLeft)) : undefined)
  if (advice !== undefined) view.body.append(element('p', advice, 'alert danger'))
  return { view, lines }
}

/** What the seller has to do about the goods that were bought for a claim. */
function supplierAdvice(action: 'approve-cancel' | 'handle-return' | 'handle-exchange', isSent: boolean) {
  // One line that has left is enough to count as sent. Until then the purchase can be cancelled,
  // whichever action the buyer's claim calls for.
  if (!isSent) return '오너클랜 발주가 남아 있습니다. 오너클랜에서도 취소하세요.'
  if (action !== 'approve-cancel')
    return `오너클랜에도 ${action === 'handle-return' ? '반품' : '교환'}을 신청하세요.`
  return SENT_ALREADY
}
