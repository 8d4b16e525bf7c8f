import type { LineReason } from '../../../shared/orders/actions/action-results'
import { element } from '../../ui/elements'

/** Said of a line that the answer does not name. */
export const NOT_IN_ANSWER = '응답에 처리 결과가 없습니다. 센터에서 확인하세요.'
export const NOT_SEEN = '센터 반영을 확인하지 못했습니다. 센터에서 확인하세요.'

/** `uncertain`: it may have happened. Nobody sends it again before a person has looked. */
export type OutcomeState = 'done' | 'failed' | 'uncertain' | 'skipped'

export interface LineOutcome {
  productOrderNo: string
  state: OutcomeState
  reason: string
}

interface Answer {
  done: readonly string[]
  failed: readonly LineReason[]
  uncertain?: readonly LineReason[]
  skipped: readonly LineReason[]
}

/** Returns what became of each line that was asked for, and `missing` for those that the answer does not name. */
export function lineOutcomes(
  asked: readonly string[],
  { done, failed, uncertain = [], skipped }: Answer,
  missing: Omit<LineOutcome, 'productOrderNo'>,
): LineOutcome[] {
  const outcomes = new Map<string, LineOutcome>()
  const add = (state: OutcomeState, lines: readonly LineReason[]) => {
    for (const { productOrderNo, reason } of lines) {
      if (!outcomes.has(productOrderNo)) outcomes.set(productOrderNo, { productOrderNo, state, reason })
    }
  }
  add(
    'done',
    done.map((productOrderNo) => ({ productOrderNo, reason: '' })),
  )
  add('failed', failed)
  add('uncertain', uncertain)
  add('skipped', skipped)
  return asked.map((productOrderNo) => outcomes.get(productOrderNo) ?? { productOrderNo, ...missing })
}

/** Where a dialog tells the outcome of its work. It comes into view when something is said in it. */
export function resultArea(): HTMLElement {
  const area = element('div', undefined, 'results')
  area.role = 'status'
  // Waits a frame: what stands above it may change with the outcome.
  const show = () => requestAnimationFrame(() => area.scrollIntoView({ block: 'nearest' }))
  new MutationObserver(show).observe(area, { childList: true })
  return area
}

const looks: readonly [OutcomeState, className: string, word: string][] = [
  ['done', 'done', ''],
  ['failed', 'alert danger', '실패'],
  ['uncertain', 'alert warning', '확인 필요'],
  ['skipped', 'alert warning', '제외'],
]

/** One block for each kind of outcome, with a line for each product of the order. */
export const outcomeBlocks = (outcomes: readonly LineOutcome[], doneText: string): HTMLElement[] =>
  looks.flatMap(([state, className, word]) => {
    const lines = outcomes.filter((outcome) => outcome.state === state)
    if (lines.length === 0) return []
    const texts = lines.map(
      ({ productOrderNo, reason }) =>
        `상품주문 ${productOrderNo}: ${state === 'done' ? doneText : `${word} · ${reason}`}`,
    )
    return [element('p', texts.join('\n'), className)]
  })
