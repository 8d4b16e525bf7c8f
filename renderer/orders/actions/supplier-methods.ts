import type { IpcResult } from '../../../shared/bridge-contract'
import type { OrderLine } from '../../../shared/orders/order-line'
import type { WorkGroup } from '../../../shared/orders/workboard'
import type { OwnerclanCandidate } from '../../../shared/ownerclan/match-record'
import { element } from '../../ui/elements'

export type SupplierMethod = 'link' | 'new' | 'external'

export const NO_ANSWER = '처리 결과를 확인하지 못했습니다. 주문 상태를 확인하세요.'

/** What of an order the seller still has to settle with a supplier. */
export interface UnsettledOrder {
  group: WorkGroup
  lines: readonly OrderLine[]
  /** Those that can be bought from OwnerClan. */
  ownerclanLines: readonly OrderLine[]
  /** Purchases for the same receiver, which may be this order's. */
  candidates: readonly OwnerclanCandidate[]
}

/** What a method needs of the dialog. */
export interface MethodView {
  dialog: HTMLDialogElement
  /** Below all methods, for what has become of the work. */
  results: HTMLElement
  /** Must be called after the answers of the panel's functions have changed. */
  update: () => void
  /** The order is settled: nothing more can be done here. */
  settled: () => void
}

/** The part of the dialog for one method. */
export interface MethodPanel {
  element: HTMLFieldSetElement
  /** On the button that does the work. */
  label: () => string
  canChoose: () => boolean
  canRun: () => boolean
  run: () => Promise<IpcResult>
}

export interface MethodCard {
  method: SupplierMethod
  title: string
  description: string
  status: string
}

export const tell = ({ results }: MethodView, text: string, className: string) =>
  results.append(element('p', text, className))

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
