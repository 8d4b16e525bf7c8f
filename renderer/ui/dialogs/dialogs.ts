import { COVER_CLOSED } from '../hooks'
import { rememberPlace } from '../repaint'
import { placeToast } from './toast'
import { topDialog } from './top-dialog'

/*
 * Every modal dialog is opened here: shortcuts are off while one is open, and all of them close when the session ends.
 */

export const isDialogOpen = (): boolean => topDialog() !== undefined

/** Reaches a dialog when the one that lay over it has closed. */
export const UNCOVERED = 'uncovered'

export function openDialog(dialog: HTMLDialogElement): void {
  const beneath = topDialog()
  const giveBackFocus = rememberPlace()
  const leave = () => {
    placeToast()
    beneath?.dispatchEvent(new Event(UNCOVERED))
    // The browser returns the focus to the element that had it, which a redraw may have replaced.
    if (document.activeElement === document.body) giveBackFocus()
    setTimeout(() => dispatchEvent(new Event(COVER_CLOSED)))
  }
  dialog.addEventListener('close', leave, { once: true })
  dialog.showModal()
  placeToast()
}

/** Also closes dialogs with a running action, because the screen below them is replaced. Each fires `close`. */
export function closeAllDialogs(): void {
  for (let dialog = topDialog(); dialog !== undefined; dialog = topDialog()) dialog.close()
}

/** Calls `close` for a click outside the dialog. A press that began inside, such as selecting text, doesn't count. */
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
