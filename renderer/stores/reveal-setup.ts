/** Scrolls to the place of a set-up step, highlights it and moves the focus there. */
export function revealSetupTarget(
  node: HTMLElement | undefined,
  focus: HTMLElement | undefined = node,
  block: ScrollLogicalPosition = 'center',
): void {
  if (node === undefined) return
  // Waits a frame: the drawer that led here is still closing, which changes the layout.
  requestAnimationFrame(() => {
    const calm = matchMedia('(prefers-reduced-motion: reduce)').matches
    node.scrollIntoView({ block, behavior: calm ? 'instant' : 'smooth' })
    focus?.focus({ preventScroll: true })
    node.classList.remove('revealed')
    // Forces a layout without the class: otherwise the animation would not restart.
    node.getBoundingClientRect()
    node.classList.add('revealed')
    node.addEventListener('animationend', () => node.classList.remove('revealed'), { once: true })
  })
}
