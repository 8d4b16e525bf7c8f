import { element } from '../../ui/elements'
import { holdFocus } from '../../ui/dialogs/hold-focus'
import { logo } from '../logo'

/** The centred panel of all screens before the home. */
export function panel(title: string, note?: string): HTMLElement {
  const made = element('section', undefined, 'entry')
  made.append(logo(), element('h1', title))
  if (note !== undefined) {
    const line = element('p', note, 'muted')
    line.role = 'status'
    made.append(line)
  }
  return made
}

interface SubmitParts {
  /** Disabled while the request runs. */
  controls: (HTMLInputElement | HTMLButtonElement)[]
  submit: HTMLButtonElement
  notice: HTMLElement
}

/** Locks a form while its request runs. Returns the function that unlocks it, and shows what the notice says by then. */
export function lockForm({ controls, submit, notice }: SubmitParts, running: string) {
  const label = submit.textContent
  const giveBackFocus = holdFocus(document.body)
  // The new text must not change the width of the button.
  submit.style.minWidth = `${submit.offsetWidth}px`
  submit.textContent = running
  notice.textContent = ''
  for (const control of controls) control.disabled = true
  return () => {
    for (const control of controls) control.disabled = false
    submit.textContent = label
    giveBackFocus()
    notice.scrollIntoView({ block: 'nearest' })
  }
}

/** An error message that screen readers announce. */
export function noticeLine(message = ''): HTMLElement {
  const line = element('p', message, 'entry-notice error')
  line.role = 'alert'
  return line
}
