import type { Screen } from './screen'

/* What the tests of the work board look at. */

/** The receivers of the rows that are drawn, in their order. */
export const receivers = async (screen: Screen) =>
  String(
    await screen.page.evaluate(
      `[...document.querySelectorAll('.order-row .receiver')].map((cell) => cell.innerText).join(' ')`,
    ),
  ).split(' ')

/** The receiver of the order that the keys act on. */
export const current = `document.querySelector('[aria-current] .receiver')?.innerText`
/** The text of the open details. */
export const detail = `document.querySelector('.order-detail:not([hidden])')?.innerText`
