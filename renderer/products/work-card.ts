import { element } from '../ui/elements'
import { field } from '../ui/fields'
import { workingView } from './run-output'

interface WorkCard {
  card: HTMLElement
  heading: HTMLElement
  /** The controls that start the work. */
  controls: HTMLElement
  /** Shows in place of the controls that the store's other work on products runs. */
  cover: (isCovered: boolean) => void
}

interface CardTexts {
  title: string
  /** What the seller must know of this marketplace. */
  notice?: string
  description: string
  covered: { title: string; text: string }
}

/** One of the two works on a store's products, which never run at the same time. */
export function workCard({ title, notice, description, covered }: CardTexts): WorkCard {
  const card = element('section', undefined, 'work-card')
  card.ariaLabel = title
  const heading = element('header')
  heading.append(element('h3', title))
  card.append(heading)
  if (notice !== undefined) card.append(element('p', notice, 'alert'))
  card.append(element('p', description, 'muted'))

  const panel = element('div', undefined, 'covered')
  panel.role = 'status'
  panel.hidden = true
  panel.append(...workingView(covered.title, covered.text))
  const controls = element('div', undefined, 'work-controls')
  card.append(panel, controls)
  return {
    card,
    heading,
    controls,
    cover(isCovered) {
      controls.hidden = isCovered
      panel.hidden = !isCovered
    },
  }
}

/** How many products; `value` returns undefined for anything but a whole number within the limits. */
export function countField(most: number) {
  const input = element('input')
  input.type = 'number'
  input.min = '1'
  input.max = String(most)
  input.step = '1'
  input.value = '10'
  input.ariaLabel = '상품 개수'
  const label = field('개수', input)
  label.classList.add('count')
  const value = () => {
    const count = Number(input.value)
    return input.validity.valid && Number.isInteger(count) && count >= 1 ? count : undefined
  }
  return {
    label,
    input,
    value,
    /** Tells the seller what is wrong. */
    check(): number | undefined {
      const count = value()
      if (count === undefined) input.reportValidity()
      return count
    },
  }
}
