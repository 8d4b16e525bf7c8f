import { element } from '../../ui/elements'

export type SupplierMethod = 'link' | 'new' | 'external'

interface MethodCard {
  method: SupplierMethod
  title: string
  description: string
  status: string
}

let groups = 0

/** The ways to settle an order with the supplier, as one list of which one is chosen. */
export function methodCards(cards: readonly MethodCard[], choose: (method: SupplierMethod) => void) {
  const list = element('div', undefined, 'methods')
  list.role = 'radiogroup'
  list.ariaLabel = '발주 방법'
  const name = `method-${++groups}`
  const made = new Map(
    cards.map(({ method, title, description, status }) => {
      const card = element('label')
      const radio = element('input')
      radio.type = 'radio'
      radio.name = name
      // Also sent for the card that is chosen already: the seller has then decided for it.
      radio.addEventListener('click', () => choose(method))
      const words = element('span', undefined, 'words')
      words.append(element('strong', title), element('span', description, 'muted small-text'))
      const state = element('span', status, 'state')
      card.append(radio, words, state)
      list.append(card)
      return [method, { radio, state }] as const
    }),
  )
  return {
    element: list,
    say(method: SupplierMethod, text: string, isError = false) {
      const state = made.get(method)?.state
      if (state === undefined) return
      state.textContent = text
      state.classList.toggle('error', isError)
    },
    show(chosen: SupplierMethod | undefined, isPossible: (method: SupplierMethod) => boolean) {
      for (const [method, { radio }] of made) {
        radio.checked = method === chosen
        radio.disabled = !isPossible(method)
      }
    },
  }
}
