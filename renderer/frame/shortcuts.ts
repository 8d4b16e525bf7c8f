/*
 * Listens for keys on the whole window and turns them into menu and page actions, passing on what
 * it does not use. The only state is the time of the last "g", which the next key consumes.
 */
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
  go: (page: PageId) => void
  toggleMenu: () => void
  /** Gets all other keys. */
  forward: (event: KeyboardEvent) => void
}

/** "[" folds the menu, "g" and a letter lead to a page. Returns the function that stops listening. */
export function listenForShortcuts({ go, toggleMenu, forward }: ShortcutParts): () => void {
  // 0 while no "g" is waiting for its letter.
  let jumpAt = 0
  const onKey = (event: KeyboardEvent) => {
    // These keys are not even forwarded.
    if (isDialogOpen() || event.ctrlKey || event.metaKey || event.altKey || isForControl(event.target)) return
    const key = shortcutKey(event)
    if (key === '[') {
      event.preventDefault()
      toggleMenu()
      return
    }
    if (key === 'g') {
      jumpAt = event.timeStamp
      return
    }
    // With "g" at 10000, a "p" at 11200 opens the products, but at 11500 it is too late and is
    // forwarded.
    const inTime = jumpAt > 0 && event.timeStamp - jumpAt < CHORD_MS
    jumpAt = 0
    const place = inTime ? places.get(key) : undefined
    if (place === undefined) forward(event)
    else {
      event.preventDefault()
      go(place)
    }
  }
  addEventListener('keydown', onKey)
  return () => removeEventListener('keydown', onKey)
}

/**
 * A checkbox takes no text, so shortcuts keep working while it has the focus.
 */
const isForControl = (target: EventTarget | null) =>
  target instanceof HTMLElement &&
  (target.isContentEditable ||
    target.closest('input:not([type="checkbox"]), textarea, select, a[href]') !== null)
