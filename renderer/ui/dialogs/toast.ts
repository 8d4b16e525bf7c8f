import type { IpcResult } from '../../../shared/bridge-contract'
import { element } from '../elements'
import { topDialog } from './top-dialog'

const LIFETIME_MS = 5000

let shown: HTMLElement | undefined

/** Shows a short notice, which replaces the previous one. */
export function toast(result: IpcResult, success = '작업이 완료되었습니다.'): void {
  shown?.remove()
  const made = element('div', undefined, 'toast')
  made.popover = 'manual'
  made.role = 'status'
  made.dataset.tone = result.ok ? 'success' : result.error.code === 'NOT_IMPLEMENTED' ? 'warning' : 'error'
  shown = made
  placeToast()
  // Set last: screen readers announce only changes of a status that is in the page already.
  made.textContent = result.ok ? success : result.error.message
  setTimeout(() => {
    made.remove()
    if (shown === made) shown = undefined
  }, LIFETIME_MS)
}

/** Takes a notice back that has turned out to be wrong. */
export function retractToast(text: string): void {
  if (shown?.textContent !== text) return
  shown.remove()
  shown = undefined
}

/** Everything outside the topmost dialog is inert, so the notice goes inside it. */
export function placeToast(): void {
  const place = topDialog() ?? document.body
  if (shown === undefined || (shown.parentElement === place && shown.matches(':popover-open'))) return
  place.append(shown)
  shown.showPopover()
}
