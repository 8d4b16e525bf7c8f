/*
 * Makes a load fail after the fake window has gone to an address, and checks whether `loadShown`
 * accepts the page or passes the error on.
 */
import { expect, test } from 'vitest'
import { PageError, type PageErrorCode } from '../../../platform/chromium/windows/page-error'
import { fakeLoginWindow } from '../login/fake-login-window'
import { loadShown } from './shown-page'

const CENTER = 'https://center.example/'

// Only a timeout at a changed address is accepted: the second row is still where it began, and the
// third has moved but fails with another code.
test.each<[string, PageErrorCode, string, boolean]>([
  ['whose last picture never comes', 'PAGE_TIMEOUT', CENTER, true],
  ['that never comes', 'PAGE_TIMEOUT', 'about:blank', false],
  ['that was refused', 'PAGE_LOAD_FAILED', CENTER, false],
])('a page %s: %s at %s', async (_what, code, shown, usable) => {
  const window = fakeLoginWindow()
  const load = async () => {
    window.go(shown)
    throw new PageError(code, '')
  }
  const loaded = loadShown({ ...window.page, load }, CENTER).then(
    () => true,
    () => false,
  )
  expect(await loaded).toBe(usable)
})
