import type { IpcResult } from '../../../shared/bridge-contract'
import { ask } from '../bridge'

/** A control that is disabled while its work runs loses the focus. Returns the function that gives it back. */
export function holdFocus(area: HTMLElement): () => void {
  const { activeElement: control } = document
  return () => {
    const isLost = document.activeElement === null || document.activeElement === document.body
    if (isLost && control instanceof HTMLElement && area.contains(control)) {
      control.focus({ preventScroll: true })
    }
  }
}

/** Disables a button while its request runs, so that a second press starts nothing. `label` says meanwhile what it does. */
export async function whileBusy<Data>(
  control: HTMLButtonElement,
  request: () => Promise<IpcResult<Data>>,
  label = control.textContent,
): Promise<IpcResult<Data>> {
  const giveBackFocus = holdFocus(control)
  const usual = control.textContent
  control.style.minWidth = `${control.offsetWidth}px`
  control.textContent = label
  control.disabled = true
  const answer = await ask(request())
  control.disabled = false
  control.textContent = usual
  control.style.minWidth = ''
  giveBackFocus()
  return answer
}
