/**
 * Fills a form field as typing does. Pages that keep a form's state themselves take no notice of a value that a script
 * sets on the element. Answers false when the page has no such field.
 */
export function fillField(selector: string, text: string): boolean {
  const field = document.querySelector(selector)
  if (!(field instanceof HTMLInputElement)) return false
  // The page may have put a setter of its own on the element; this is the browser's.
  Reflect.set(HTMLInputElement.prototype, 'value', text, field)
  field.dispatchEvent(new Event('input', { bubbles: true }))
  field.dispatchEvent(new Event('change', { bubbles: true }))
  return true
}
