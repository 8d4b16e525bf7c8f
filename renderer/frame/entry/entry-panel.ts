import { element } from '../../ui/elements'
import { holdFocus } from '../../ui/dialogs/hold-focus'
import { logo } from '../logo'

/** The centred panel of everything that shows before the home. */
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
  /** All that is locked while the request runs. */
  controls: (HTMLInputElement | HTMLButtonElement)[]
  submit: HTMLButtonElement
  notice: HTMLElement
}

/** Locks a form while its request runs; answers the function that opens it again. */
export function lockForm({ controls, submit, notice }: SubmitParts, running: string) {
  const label = submit.textContent
  const giveBackFocus = holdFocus(document.body)
  // The words change, the button does not move.
  submit.style.minWidth = `${submit.offsetWidth}px`
  submit.textContent = running
  notice.textContent = ''
  for (const control of controls) control.disabled = true
  return () => {
    for (const control of controls) control.disabled = false
    submit.textContent = label
    giveBackFocus()
  }
}

/** Says in red what went wrong, and tells it to screen readers. */
export function noticeLine(message = ''): HTMLElement {
  const line = element('p', message, 'entry-notice error')
  line.role = 'alert'
  return line
}
