import { button, element } from './elements'
import { tag } from './repaint'

/** One choice of several, as joined buttons. `choose` isn't called for the one that is shown already. */
export function choice<Value extends string>(
  label: string,
  key: string,
  options: readonly (readonly [value: Value, text: string])[],
  choose: (value: Value) => void,
) {
  const group = element('div', undefined, 'levels')
  group.role = 'group'
  group.ariaLabel = label
  let shown: Value | undefined
  const buttons = options.map(([value, text]) => {
    const made = button(text, () => {
      if (value !== shown) choose(value)
    })
    group.append(tag(made, `${key}:${value}`))
    return { value, made }
  })
  return {
    element: group,
    show(current: Value) {
      shown = current
      for (const { value, made } of buttons) made.ariaPressed = String(value === current)
    },
  }
}
