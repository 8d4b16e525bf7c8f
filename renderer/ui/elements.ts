/** Text is never parsed as HTML, wherever it comes from. */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  text?: string,
  className?: string,
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag)
  if (text !== undefined) made.textContent = text
  if (className) made.className = className
  return made
}

/** Never submits the form it stands in. */
export function button(text: string, action: () => unknown): HTMLButtonElement {
  const made = element('button', text)
  made.type = 'button'
  made.addEventListener('click', () => void action())
  return made
}

/** Each state has a shape of its own, so that it is clear without colours. The text beside it is for everyone. */
export type MarkState =
  'logged-in' | 'logged-out' | 'wrong-account' | 'error' | 'unknown' | 'missing' | 'alert' | 'partial'

export function mark(state: MarkState): HTMLSpanElement {
  const made = element('span', undefined, 'mark')
  made.dataset.state = state
  made.ariaHidden = 'true'
  return made
}
