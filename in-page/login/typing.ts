/**
 * Fills a field as if it were typed. Setting `value` alone isn't enough: pages that keep a form's state themselves
 * ignore it.
 */
export function typeInto(field: HTMLInputElement, text: string) {
  field.focus()
  // Use the browser's setter, because the page may have put its own on the element.
  Reflect.set(HTMLInputElement.prototype, 'value', text, field)
  field.dispatchEvent(new Event('input', { bubbles: true }))
  field.dispatchEvent(new Event('change', { bubbles: true }))
}
