import { type CenterLoginForm, formAt } from '../../shared/market/center-login-form'

/** Provided by the shell to scripts in an isolated world. The page's own scripts can neither see nor call it. */
declare const tell: (text: string) => void

const INSTALLED = '__kovelaCenterCapture'

/**
 * Reports what the fields of a login form contain, whenever that may have changed or is about to be sent. Runs once for
 * each document, in an isolated world.
 */
export function watchLoginForm(forms: readonly CenterLoginForm[]) {
  if (Reflect.has(globalThis, INSTALLED)) return
  const form = formAt(forms, location)
  if (form === undefined) return
  Reflect.set(globalThis, INSTALLED, true)

  const report = () => {
    const username = document.querySelector(form.username)
    const password = document.querySelector(form.password)
    if (!(username instanceof HTMLInputElement) || !(password instanceof HTMLInputElement)) return
    tell(JSON.stringify({ username: username.value, password: password.value }))
  }
  // Browsers fill in saved passwords without an event, so read the fields once more before the form is sent.
  const happened = (event: Event) => {
    const typed = event.type === 'input' || event.type === 'change'
    if (typed && !(event.target instanceof HTMLInputElement)) return
    if (event instanceof KeyboardEvent && event.key !== 'Enter') return
    report()
  }
  // Listen before the page's own listeners, which may empty the fields.
  for (const type of ['input', 'change', 'submit', 'keydown', 'click']) {
    document.addEventListener(type, happened, { capture: true })
  }
}
