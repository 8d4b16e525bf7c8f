import { isDialogOpen } from '../ui/dialogs/dialogs'
import { shortcutKey } from '../ui/shortcut-key'
import type { PageId } from './nav-config'

const CHORD_MS = 1500

const places = new Map<string, PageId>([
  ['w', 'orders'],
  ['o', 'orders'],
  ['q', 'inquiries'],
  ['p', 'products'],
  ['s', 'stores'],
])

interface ShortcutParts {
  selectTab: (page: PageId) => void
  toggleNavigation: () => void
  /** Keys that mean nothing to the home go on to the page that shows. */
  forward: (event: KeyboardEvent) => void
}

/** "[" folds the menu, "g" and a letter go to a page. Answers the function that ends it. */
export function listenForShortcuts({ selectTab, toggleNavigation, forward }: ShortcutParts): () => void {
  let jumpAt = 0
  const onKey = (event: KeyboardEvent) => {
    if (isDialogOpen() || event.ctrlKey || event.metaKey || event.altKey || isForControl(event.target)) return
    const key = shortcutKey(event)
    if (key === '[') {
      event.preventDefault()
      toggleNavigation()
      return
    }
    if (key === 'g') {
      jumpAt = event.timeStamp
      return
    }
    const inTime = jumpAt > 0 && event.timeStamp - jumpAt < CHORD_MS
    jumpAt = 0
    const place = inTime ? places.get(key) : undefined
    if (place === undefined) forward(event)
    else {
      event.preventDefault()
      selectTab(place)
    }
  }
  addEventListener('keydown', onKey)
  return () => removeEventListener('keydown', onKey)
}

const isForControl = (target: EventTarget | null) =>
  target instanceof HTMLElement &&
  (target.isContentEditable || target.closest('input, textarea, select, a[href]') !== null)
