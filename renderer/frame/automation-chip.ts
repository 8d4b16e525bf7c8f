import type { AutomationLeaseSnapshot } from '../../shared/market/automation-lease'
import { isAppManaged } from '../../shared/stores/stores'
import { button, element, mark } from '../ui/elements'
import { follow } from '../ui/follow'
import { whileBusy } from '../ui/dialogs/hold-focus'
import { toast } from '../ui/dialogs/toast'
import type { Home } from './home-parts'

/**
 * Shows which of the seller's computers does the automatic work, and lets this one take it over. Without a store there
 * is no such work, and nothing to warn of.
 */
export function automationChip({ data }: Pick<Home, 'data'>) {
  const chip = element('div', undefined, 'automation-chip')
  chip.hidden = true
  chip.role = 'status'
  // Changed in place: every heartbeat redraws them, and a replaced button would lose clicks and the focus.
  const lamp = mark('unknown')
  const words = element('span', undefined, 'cut')
  const take = button('이 PC에서 처리', claim)
  take.className = 'in-row'
  chip.append(lamp, words, take)
  let lease: AutomationLeaseSnapshot | undefined

  async function claim() {
    const answer = await whileBusy(take, kovela.automation.claim)
    if (answer.ok) takeLease(answer.data)
    else toast(answer)
  }

  function takeLease(next: AutomationLeaseSnapshot) {
    lease = next
    show()
  }

  function show() {
    chip.hidden = lease === undefined || !(lease.owner || data.stores.some(isAppManaged))
    if (lease === undefined) return
    const { owner, isOwner, ownerDeviceId, ownerLabel, vacant } = lease
    const elsewhere = !isOwner && (Boolean(ownerDeviceId) || Boolean(ownerLabel) || vacant)
    const place = vacant ? '자동 처리 중인 PC 없음' : `자동 처리는 ${ownerLabel || '다른 PC'}에서`
    const text = owner ? '자동 처리 중' : `모니터링 모드 · ${elsewhere ? place : '서버 확인 중'}`
    chip.classList.toggle('warning', !owner)
    lamp.dataset.state = owner ? 'logged-in' : 'unknown'
    if (words.textContent !== text) words.textContent = words.title = text
    // A computer without a login can't take over.
    take.hidden = owner || !elsewhere || data.isLoggedOut
  }

  const stop = follow({
    listen: kovela.automation.onChanged,
    read: kovela.automation.status,
    take: takeLease,
  })
  return { element: chip, show, stop }
}
