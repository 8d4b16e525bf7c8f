import { button, element, mark } from '../elements'
import { type Fold, foldKinds } from '../fold-kinds'
import { icon } from '../icons'
import { tag } from '../repaint'
import { keyedList } from './keyed-list'

export interface StoreError {
  /** Empty when it is about none in particular. */
  storeId: string
  text: string
  /** Many of one kind share a line. */
  kind: string
}

/** One line for each store that could not be read. A click opens that store. */
export function storeErrors(openStore: (storeId: string) => void) {
  const list = element('div', undefined, 'store-errors scroll')
  const opened = new Set<string>()
  let errors: readonly StoreError[] = []
  const show = keyedList<StoreError | Fold<StoreError>>(list, {
    key: (line) => ('fold' in line ? `fold ${line.fold}` : line.storeId),
    signature: (line) => ('fold' in line ? JSON.stringify([line.entries.length, line.isOpen]) : line.text),
    draw(line) {
      if (!('fold' in line))
        return tag(
          drawLine(line.text, () => openStore(line.storeId)),
          line.storeId,
        )
      const { fold, entries, isOpen } = line
      const made = drawLine(`${fold} · 스토어 ${entries.length}곳`, () => {
        if (!opened.delete(fold)) opened.add(fold)
        draw()
      })
      made.ariaExpanded = String(isOpen)
      made.append(icon('chevron-down'))
      return tag(made, `fold ${fold}`)
    },
  })
  const draw = () => show(foldKinds(errors, ({ kind }) => kind, opened))
  return {
    element: list,
    show(next: readonly StoreError[]) {
      errors = next
      list.hidden = errors.length === 0
      draw()
    },
  }
}

function drawLine(text: string, action: () => void) {
  const line = button('', action)
  line.className = 'quiet store-error'
  line.append(mark('alert'), element('span', text, 'cut'))
  line.title = text
  return line
}
