/**
 * Defines `typedValues(fields, changed)` in a page. Like the forms of larger sites it takes what a person types, and
 * ignores what a script sets with `field.value = …`, even if an input event follows.
 */
export const typedValuesScript = `
  function typedValues(fields, changed) {
    const { get, set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')
    const typed = {}
    for (const field of fields) {
      let known = ''
      Object.defineProperty(field, 'value', { get, set(text) { set.call(this, known = text) } })
      field.addEventListener('input', () => {
        if (field.value === known) return
        typed[field.name] = known = field.value
        changed(typed)
      })
    }
    return typed
  }`
