/**
 * The button that sends the form of this password field: the first one with a text that follows it. Others stand beside it,
 * such as the one for another way to log in.
 */
export function sendingButton(password: Element): HTMLElement | undefined {
  const buttons = [...document.querySelectorAll<HTMLElement>('button, input[type="submit"]')]
  const isBehind = (button: Element) =>
    (password.compareDocumentPosition(button) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0
  const isLabelled = (button: HTMLElement) =>
    (button instanceof HTMLInputElement ? button.value : button.innerText).trim() !== ''
  return buttons.find(
    (button) => isBehind(button) && isLabelled(button) && button.getClientRects().length > 0,
  )
}
