import { type WorkFilterId, workFilters } from '../../shared/orders/workboard'
import { shortcutKey } from '../ui/shortcut-key'

interface KeyedBoard {
  search: () => void
  collect: () => void
  choose: (filter: WorkFilterId) => void
  move: (step: 1 | -1) => void
  /** Returns false when the keys stand at no order. */
  open: () => boolean
  close: () => void
}

/** Does what the key means on the board, if anything. */
export function pressKey(event: KeyboardEvent, board: KeyedBoard) {
  if (!pressesButton(event) && takeKey(shortcutKey(event), board)) event.preventDefault()
}

/** Returns false for a key that keeps its usual meaning. */
function takeKey(key: string, board: KeyedBoard): boolean {
  switch (key) {
    case 'Escape':
      board.close()
      return false
    case 'Enter':
      return board.open()
    case '/':
      board.search()
      return true
    case 'r':
      board.collect()
      return true
    case 'j':
    case 'ArrowDown':
      board.move(1)
      return true
    case 'k':
    case 'ArrowUp':
      board.move(-1)
      return true
    default: {
      const filter = /^[1-9]$/.test(key) ? workFilters[Number(key) - 1] : undefined
      if (filter !== undefined) board.choose(filter.id)
      return filter !== undefined
    }
  }
}

/** Enter on a focused button presses that button instead. */
const pressesButton = ({ key, target }: KeyboardEvent) =>
  key === 'Enter' && target instanceof Element && target.closest('button, summary') !== null
