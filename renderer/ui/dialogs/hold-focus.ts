/** A control that is disabled while its work runs loses the focus. Returns the function that gives it back. */
export function holdFocus(area: HTMLElement): () => void {
  const { activeElement: control } = document
  return () => {
    const isLost = document.activeElement === null || document.activeElement === document.body
    if (isLost && control instanceof HTMLElement && area.contains(control)) {
      control.focus({ preventScroll: true })
    }
  }
}
