/**
 * A page's function `typedValues(fields, changed)`: like the forms of larger sites it counts what is typed, not what a
 * script puts into the fields.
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
