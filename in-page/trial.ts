import { typeInto } from './login/typing'

/** Fills a form field as if it were typed. Returns false when the page has no such field. */
export function fillField(selector: string, text: string): boolean {
  const field = document.querySelector(selector)
  if (!(field instanceof HTMLInputElement)) return false
  typeInto(field, text)
  return true
}
