import { shownInquiries } from '../../shared/inquiries/inquiry-list'
import { button, element } from '../ui/elements'
import { figure } from '../ui/formats'
import type { Home } from './home-parts'

/** Leads to the inquiries while there are any. */
export function inquiryChip({ data, go }: Home) {
  const chip = button('', () => go('inquiries'))
  chip.className = 'quiet inquiry-chip'
  chip.hidden = true
  // Only its text is changed: a click on a number that was replaced would be lost.
  const number = element('strong')
  chip.append('문의 ', number)
  const showCount = () => {
    const count = data.inquiries ? shownInquiries(data.inquiries).length : 0
    number.textContent = figure(count)
    chip.hidden = count === 0
  }
  return { element: chip, showCount }
}
