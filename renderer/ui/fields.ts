import { element } from './elements'

/** A caption with its control beneath, as one labelled unit. */
export function field(label: string, input: HTMLElement): HTMLLabelElement {
  const made = element('label', undefined, 'field')
  made.append(element('span', label), input)
  return made
}

export function checkbox(label: string, checked = false) {
  const box = element('input')
  box.type = 'checkbox'
  box.checked = checked
  const whole = element('label', undefined, 'check')
  whole.append(box, element('span', label))
  return { label: whole, box }
}

/** Looks like a switch, for settings that take effect at once. */
export function switchBox(label: string, checked = false) {
  const made = checkbox(label, checked)
  made.box.role = 'switch'
  return made
}

/*
 * The fields of an account. The browser's form validation refuses the same values as the backend.
 */

export function emailInput(): HTMLInputElement {
  const made = element('input')
  made.type = 'email'
  made.name = 'email'
  made.autocomplete = 'username'
  made.required = true
  return made
}

export function passwordInput(use: 'current-password' | 'new-password'): HTMLInputElement {
  const made = element('input')
  made.type = 'password'
  made.name = 'password'
  made.autocomplete = use
  made.required = true
  made.maxLength = 128
  if (use === 'new-password') made.minLength = 8
  return made
}

export function phoneInput(): HTMLInputElement {
  const made = element('input')
  made.type = 'tel'
  made.name = 'phone'
  made.autocomplete = 'tel'
  made.inputMode = 'tel'
  made.required = true
  made.placeholder = '010-1234-5678'
  made.title = '010-1234-5678 형식으로 입력하세요'
  made.pattern = String.raw`\s*0\d{1,2}-?\d{3,4}-?\d{4}\s*`
  return made
}
