/** Leads the seller's eyes and hands to the place of a set-up step. */
export function revealSetupTarget(
  node: HTMLElement | undefined,
  focus: HTMLElement | undefined = node,
): void {
  if (node === undefined) return
  // The drawer that led here is just closing: the next picture has the final places.
  requestAnimationFrame(() => {
    const calm = matchMedia('(prefers-reduced-motion: reduce)').matches
    node.scrollIntoView({ block: 'center', behavior: calm ? 'instant' : 'smooth' })
    focus?.focus({ preventScroll: true })
    node.classList.remove('revealed')
    // Laid out without the class, the animation starts anew.
    node.getBoundingClientRect()
    node.classList.add('revealed')
    node.addEventListener('animationend', () => node.classList.remove('revealed'), { once: true })
  })
}
