import type { ShownOrder } from '../../shared/orders/shown-orders'
import type { Home } from '../frame/home-parts'
import { isDialogOpen } from '../ui/dialogs/dialogs'
import { element } from '../ui/elements'
import { afterPress, repaint } from '../ui/repaint'
import { renderDetail } from './order-detail'

interface Board {
  isShown: () => boolean
  detailClosed: () => void
  /** Called when the seller leaves the pane with the keyboard. */
  takeFocus: () => void
}

/** The pane beside the board with all details of one order. A press outside closes it. */
export function detailPane({ isCurrent, data, side }: Home, board: Board) {
  let isOpen = false
  /** The order that was drawn last. */
  let drawn: { key: string; content: string; clearNotice: () => void } | undefined
  const pane = element('section', undefined, 'detail-pane')
  pane.ariaLabel = '주문 상세'
  pane.hidden = true
  side.add(pane)

  const hideOrShow = () => (pane.hidden = !isOpen || !board.isShown())

  /** Draws the order anew when something about it has changed. */
  function update(group: ShownOrder) {
    const content = JSON.stringify([group.lines, group.readAt])
    const isOther = group.key !== drawn?.key
    if (content !== drawn?.content) {
      repaint(pane, () => {
        const clearNotice = renderDetail(pane, group, { close: leave, marketOf: data.marketOf })
        drawn = { key: group.key, content, clearNotice }
        hideOrShow()
      })
    }
    if (isOther) pane.scrollTop = 0
    hideOrShow()
  }

  function close() {
    if (!isOpen) return
    isOpen = false
    drawn = undefined
    pane.hidden = true
    board.detailClosed()
  }

  /** Closes it for the seller. After a click the list stays where it was scrolled to. */
  function leave() {
    const hadKeys = pane.querySelector(':focus-visible') !== null
    close()
    if (hadKeys) board.takeFocus()
  }

  function closeFromOutside({ target }: PointerEvent) {
    if (!isCurrent()) {
      document.removeEventListener('pointerdown', closeFromOutside, true)
      return
    }
    if (pane.hidden || isDialogOpen() || !(target instanceof Element)) return
    if (pane.contains(target) || target.closest('.order-row, .pre-add-orders button')) return
    afterPress(close)
  }
  document.addEventListener('pointerdown', closeFromOutside, true)

  return {
    isOpen: () => isOpen,
    open(group: ShownOrder) {
      isOpen = true
      update(group)
    },
    update,
    close,
    leave,
    /** Called when the board appears or disappears. */
    hideOrShow,
    clearNotice: () => drawn?.clearNotice(),
  }
}
