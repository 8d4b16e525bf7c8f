import { isDialogOpen } from './dialogs/dialogs'

/**
 * A drawer lies over the page, which can still be used. Calls `giveWay` when the keyboard has led to a control beneath it,
 * which nobody would see. Returns the function that ends this.
 */
export function whenFocusIsCovered(drawer: HTMLElement, giveWay: () => void): () => void {
  const look = ({ target }: KeyboardEvent) => {
    if (drawer.hidden || isDialogOpen() || !(target instanceof Element) || drawer.contains(target)) return
    // No control has the focus: these keys scroll, copy text or zoom.
    if (target.matches('body, .page-panel')) return
    const { left, top, width, height } = target.getBoundingClientRect()
    if (drawer.contains(document.elementFromPoint(left + width / 2, top + height / 2))) giveWay()
  }
  document.addEventListener('keyup', look)
  return () => document.removeEventListener('keyup', look)
}
