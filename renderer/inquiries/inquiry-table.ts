import type { Inquiry } from '../../shared/inquiries/inquiry-record'
import { askedLabel, inquiryKind, inquiryState } from '../../shared/inquiries/inquiry-texts'
import { button, element } from '../ui/elements'
import { figure } from '../ui/formats'
import { rowWindow } from '../ui/lists/row-window'

/** Four lines of text. */
const ROW_HEIGHT = 92

export type Sorting = 'oldest' | 'newest'

interface ListParts {
  selected: () => string | undefined
  select: (inquiry: Inquiry) => void
  sort: (sorting: Sorting) => void
}

/** The inquiries to choose from. Only the visible ones are in the page, so it may hold thousands. */
export function inquiryTable({ selected, select, sort }: ListParts) {
  const pane = element('section', undefined, 'inquiry-list')
  pane.ariaLabel = '문의 목록'
  const head = element('header')
  const title = element('h2')
  const sortField = element('select')
  sortField.ariaLabel = '문의 정렬'
  sortField.append(new Option('오래 기다린 순', 'oldest'), new Option('최근 문의순', 'newest'))
  sortField.addEventListener('change', () => sort(sortField.value === 'newest' ? 'newest' : 'oldest'))
  head.append(title, sortField)

  const area = element('div', undefined, 'inquiry-rows scroll')
  area.title = '키보드: j·k 이동, Enter 답변 작성'
  area.tabIndex = -1
  const body = element('div', undefined, 'rows')
  const empty = element('p', undefined, 'no-inquiries muted')
  area.append(body, empty)
  pane.append(head, area)

  let answered = false
  const rows = rowWindow<Inquiry>(area, body, {
    key: ({ key }) => key,
    height: () => ROW_HEIGHT,
    signature: (inquiry) => JSON.stringify([{ ...inquiry, waitingMs: 0 }, inquiryState(inquiry, answered)]),
    draw: (inquiry) => inquiryRow(inquiry, answered, () => select(inquiry)),
    mark(row, { key }) {
      const control = row.querySelector('button')
      if (control) control.ariaPressed = String(key === selected())
    },
    current: selected,
  })

  return {
    element: pane,
    /** `keep` keeps the visible rows where they are. */
    update(inquiries: readonly Inquiry[], { keep, isKnown, isPartial, emptyText, ...state }: ListState) {
      answered = state.answered
      const suffix = `${answered ? ' · 최근 7일' : ''}${isPartial ? ' · 불러오는 중…' : ''}`
      title.textContent = `문의 목록 ${isKnown ? `${figure(inquiries.length)}건` : '—'}${suffix}`
      rows.show(inquiries, keep)
      empty.hidden = inquiries.length > 0
      empty.textContent = emptyText
    },
    /** Updates the mark of the selected row. */
    refresh: rows.refresh,
    /** Scrolls the row into view and gives it the focus. */
    focus(key: string | undefined) {
      const row = key === undefined ? undefined : rows.reveal(key)
      ;(row?.querySelector('button') ?? area).focus({ preventScroll: true })
    },
  }
}

interface ListState {
  keep: boolean
  /** False while nobody has read them. */
  isKnown: boolean
  /** More is on its way. */
  isPartial: boolean
  answered: boolean
  emptyText: string
}

/** How long the question has waited, or that it was answered. */
export function stateBadge(
  inquiry: Pick<Inquiry, 'askedAt' | 'waitingMs'>,
  answered: boolean,
  after?: string,
): HTMLElement {
  const { text, tone } = inquiryState(inquiry, answered, after)
  const badge = element('span', text, 'inquiry-state')
  badge.dataset.tone = tone
  return badge
}

function inquiryRow(inquiry: Inquiry, answered: boolean, select: () => void) {
  const { storeTitle, productName, title, question, writer, askedAt, uncertain } = inquiry
  const whole = element('div', undefined, 'inquiry-row')
  const control = button('', select)
  const first = element('span', undefined, 'line')
  first.append(element('span', `${storeTitle} · ${inquiryKind(inquiry)}`, 'muted small-text cut'))
  first.append(stateBadge(inquiry, answered))
  const last = element('span', undefined, 'line muted small-text')
  last.append(element('span', [writer, askedLabel(askedAt)].filter(Boolean).join('  |  '), 'cut foot'))
  if (uncertain) last.append(element('span', '확인 필요', 'doubt'))
  control.append(
    first,
    element('span', productName || title || '문의', 'name cut'),
    element('span', question, 'question cut'),
    last,
  )
  whole.classList.toggle('earlier', inquiry.seenAt !== undefined)
  whole.append(control)
  return whole
}
