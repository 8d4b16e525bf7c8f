/*
 * Pushed events redraw a screen while the seller works in it. A button that is replaced between press and release loses
 * its click, and a replaced field breaks the Korean syllable that is being composed. Such redraws wait until the seller
 * has let go.
 */

/** Identifies a control across redraws, so that its replacement can get the focus back. */
const TAG = 'orderControl'
const tagged = '[data-order-control]'

const HANDS_OFF_MS = 40

const waiting = new Map<HTMLElement, () => void>()
const waitingMoves = new Set<() => void>()
let timer: ReturnType<typeof setTimeout> | undefined
/** Where a syllable is being composed, and the field whose text has not been taken over by a `change` yet. */
let composing: EventTarget | null = null
let typing: EventTarget | null = null

/** The areas that have ever been scrolled: reading the scroll position of all would force a layout at each redraw. */
const scrolledAreas = new Set<HTMLElement>()

export function tag<Control extends HTMLElement>(control: Control, name: string): Control {
  control.dataset[TAG] = name
  return control
}

export const findTagged = (container: ParentNode, name: string): HTMLElement | undefined =>
  [...container.querySelectorAll<HTMLElement>(tagged)].find((control) => control.dataset[TAG] === name)

/** The tag of the control that has the focus, when it stands in this container. */
export function focusedTag(container: Element): string | undefined {
  const { activeElement } = document
  return activeElement instanceof HTMLElement && container.contains(activeElement)
    ? activeElement.dataset[TAG]
    : undefined
}

/**
 * Remembers the control with the focus, and the row and the page in which it stands. Returns what gives the focus to the
 * innermost that is left, or to the row that has taken the place of that one.
 */
export function rememberPlace(): () => void {
  const places: HTMLElement[] = []
  for (let place = document.activeElement; place instanceof HTMLElement; place = place.parentElement) {
    if (place === document.activeElement) places.push(place)
    else if (place.hasAttribute('tabindex')) places.push(place, ...rowsAround(place))
  }
  return () => {
    for (const place of places) {
      const name = place.dataset[TAG]
      const twin = place.isConnected || name === undefined ? place : findTagged(document, name)
      twin?.focus({ preventScroll: true })
      if (twin !== undefined && twin !== document.body && document.activeElement === twin) return
    }
  }
}

/** Those below first. */
function rowsAround(row: HTMLElement): HTMLElement[] {
  const rows = row.dataset[TAG] === undefined ? [] : [...(row.parentElement?.children ?? [])]
  const index = rows.indexOf(row)
  return [...rows.slice(index + 1), ...rows.slice(0, Math.max(index, 0)).toReversed()].filter(
    (one) => one instanceof HTMLElement,
  )
}

/**
 * Redraws the container at once, or when the seller has let go of it; of several waiting redraws only the last one
 * runs. Scroll positions stay, and so do the focus, caret and half-typed text of a tagged control.
 */
export function repaint(container: HTMLElement, draw: () => void): void {
  if (!inHand(container)) {
    waiting.delete(container)
    redraw(container, draw)
    return
  }
  waiting.set(container, draw)
  timer ??= setTimeout(drawWaiting, HANDS_OFF_MS)
}

/**
 * Runs a function that moves parts of the page, but not while the mouse is pressed: if another element moved under the
 * pointer, the click would be lost. A function that is waiting already is not added again. A press in a modal dialog
 * does not count, because the page below takes none: what moves parts of a dialog goes through `repaint`.
 */
export function afterPress(move: () => void): void {
  if (!document.body.matches(':active')) {
    waitingMoves.delete(move)
    move()
    return
  }
  waitingMoves.add(move)
  timer ??= setTimeout(drawWaiting, HANDS_OFF_MS)
}

function drawWaiting() {
  timer = undefined
  const [turn, moves] = [[...waiting], [...waitingMoves]]
  waiting.clear()
  waitingMoves.clear()
  for (const [container, draw] of turn) if (container.isConnected) repaint(container, draw)
  for (const move of moves) afterPress(move)
}

/** Older browsers can't tell whether a choice list is open. */
const openList = CSS.supports('selector(select:open)') ? 'select:open' : undefined

const inHand = (container: Element) =>
  container.matches(':active') ||
  (composing instanceof Node && container.contains(composing)) ||
  (openList !== undefined && container.querySelector(openList) !== null)

function redraw(container: HTMLElement, draw: () => void) {
  const focus = rememberFocus(container)
  for (const area of scrolledAreas) if (!area.isConnected) scrolledAreas.delete(area)
  const scrolled = Array.from(scrolledAreas)
    .filter((area) => container.contains(area))
    .map((area) => ({ area, name: area.dataset[TAG], top: area.scrollTop, left: area.scrollLeft }))
  silently(focus?.old, draw)
  for (const { area, name, top, left } of scrolled) {
    const twin = area.isConnected || name === undefined ? area : findTagged(container, name)
    twin?.scrollTo({ top, left, behavior: 'instant' })
  }
  focus?.restore()
}

/**
 * Brings the chosen one of many tagged rows into view, and moves nothing around the area. It does so once for each
 * choice, so that the seller can scroll on.
 */
export function chosenInView(area: HTMLElement, selector: string) {
  let shown: string | undefined
  return () => {
    const row = area.querySelector<HTMLElement>(selector)
    // In a folded menu there is nothing to see, so its opening counts as a new choice.
    const chosen = row?.checkVisibility() ? row.dataset[TAG] : undefined
    if (row && chosen !== undefined && chosen !== shown) {
      const { top, bottom } = row.getBoundingClientRect()
      const start = area.getBoundingClientRect().top + area.clientTop
      const above = top - start - (area.querySelector('thead')?.offsetHeight ?? 0)
      const below = bottom - start - area.clientHeight
      if (above < 0) area.scrollTop += above
      else if (below > 0) area.scrollTop += below
    }
    shown = chosen
  }
}

/** Removing a focused field fires the same events as leaving it. They are dropped, or half a word would be saved. */
function silently(control: HTMLElement | undefined, draw: () => void) {
  const drop = (event: Event) => event.stopImmediatePropagation()
  const types = ['change', 'blur', 'focusout']
  for (const type of types) control?.addEventListener(type, drop, true)
  draw()
  for (const type of types) control?.removeEventListener(type, drop, true)
}

type TextField = HTMLInputElement | HTMLTextAreaElement

const isTextField = (control: Element): control is TextField =>
  control instanceof HTMLTextAreaElement ||
  (control instanceof HTMLInputElement && /^(text|search|tel|password|url|number)$/.test(control.type))

function rememberFocus(container: Element) {
  const { activeElement: old } = document
  const name = focusedTag(container)
  if (!(old instanceof HTMLElement) || name === undefined) return undefined
  const text = isTextField(old)
    ? { value: old.value, start: old.selectionStart, end: old.selectionEnd, unsaved: typing === old }
    : undefined
  const giveBack = rememberPlace()
  const restore = () => {
    if (document.activeElement === old) return
    const twin = old.isConnected ? old : findTagged(container, name)
    // A step that is done has no button any more.
    if (twin === undefined && document.activeElement === document.body) giveBack()
    twin?.focus({ preventScroll: true })
    if (twin === undefined || text === undefined || !isTextField(twin)) return
    if (text.unsaved && twin.value !== text.value) carryText(twin, text.value)
    // A field for numbers has no selection that a script may know.
    if (text.start !== null) twin.setSelectionRange(text.start, text.end)
  }
  return { old, restore }
}

/** Text that a script wrote causes no `change` when the seller leaves the field, so this sends one. */
function carryText(field: TextField, value: string) {
  field.value = value
  typing = field
  field.addEventListener(
    'blur',
    () => {
      if (typing === field) field.dispatchEvent(new Event('change', { bubbles: true }))
    },
    { once: true },
  )
}

addEventListener(
  'scroll',
  ({ target }) => {
    if (target instanceof HTMLElement) scrolledAreas.add(target)
  },
  true,
)
addEventListener('compositionstart', ({ target }) => (composing = target), true)
addEventListener('compositionend', () => (composing = null), true)
addEventListener('input', ({ target }) => (typing = target), true)
addEventListener('change', () => (typing = null), true)
