/*
 * Catches the callback that `guardCenterUnload` registers, calls it as a blocked unload would, and
 * checks the decision and how often the person was asked.
 */
import { expect, test, vi } from 'vitest'
import { fakeLoginWindow } from '../login/fake-login-window'
import { guardCenterUnload } from './leave-guard'

// The answers are button indexes: 0 leaves, 1 stays. The hidden window has 1 and leaves all the
// same.
test.each([
  ['a hidden window leaves without a question', false, 1, true, 0],
  ['a visible one leaves when the person says so', true, 0, true, 1],
  ['and stays otherwise', true, 1, false, 1],
])('%s', async (_rule, visible, answer, leaves, questions) => {
  const { window, page } = fakeLoginWindow()
  let leave: () => boolean | Promise<boolean> = () => false
  page.onUnloadBlocked = (decide) => (leave = decide)
  window.isVisible = () => visible
  const ask = vi.fn(async () => answer)
  guardCenterUnload(window, { ask })
  expect(await leave()).toBe(leaves)
  expect(ask).toHaveBeenCalledTimes(questions)
})
