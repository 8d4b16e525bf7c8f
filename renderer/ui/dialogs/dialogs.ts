import { findTagged, focusedTag } from '../repaint'
import { placeToast } from './toast'
import { topDialog } from './top-dialog'

/*
 * Everything modal is a native dialog that is opened here: shortcuts rest while one is open, and all of them close with
 * the session.
 */

export const isDialogOpen = (): boolean => topDialog() !== undefined

export function openDialog(dialog: HTMLDialogElement): void {
  const opener = focusedTag(document.body)
  const leave = () => {
    placeToast()
    // The browser gives the focus back to the very element that had it, which may have been redrawn meanwhile.
    const isLost = document.activeElement === document.body
    if (isLost && opener !== undefined) findTagged(document, opener)?.focus({ preventScroll: true })
  }
  dialog.addEventListener('close', leave, { once: true })
  dialog.showModal()
  placeToast()
}

/** Busy ones too: the screen below them goes. Each still fires `close`. */
export function closeAllDialogs(): void {
  for (let dialog = topDialog(); dialog !== undefined; dialog = topDialog()) dialog.close()
}

/** Calls `close` for a click on the veil. A press that began inside, as when selecting text, is none. */
export function onVeilClick(dialog: HTMLDialogElement, close: () => void): void {
  const outside = ({ target, clientX, clientY }: MouseEvent) => {
    const { left, right, top, bottom } = dialog.getBoundingClientRect()
    return target === dialog && (clientX < left || clientX > right || clientY < top || clientY > bottom)
  }
  let pressedOutside = false
  dialog.addEventListener('pointerdown', (event) => (pressedOutside = outside(event)))
  dialog.addEventListener('click', (event) => {
    if (pressedOutside && outside(event)) close()
  })
}
