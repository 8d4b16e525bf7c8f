/**
 * Fills a field as typing does. Pages that keep a form's state themselves take no notice of a value that a script sets
 * on the element.
 */
export function typeInto(field: HTMLInputElement, text: string) {
  field.focus()
  // The page may have put a setter of its own on the element; this is the browser's.
  Reflect.set(HTMLInputElement.prototype, 'value', text, field)
  field.dispatchEvent(new Event('input', { bubbles: true }))
  field.dispatchEvent(new Event('change', { bubbles: true }))
}
