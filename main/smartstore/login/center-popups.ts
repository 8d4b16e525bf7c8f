import type { Shell, WebWindow } from '../../../platform/shell'
import { governPopups, isHttps } from '../../market/login/popups'
import { isNaverPage } from '../hosts'

export type PopupShell = Pick<Shell, 'dialogs' | 'openExternal'>

interface PopupOptions {
  /** Called for each popup before its first page has loaded. */
  onPopup?: (popup: WebWindow) => void
  /** Whether popups that open now should be hidden. */
  hidden?: () => boolean
}

/**
 * Lets a window of the center open popups on Naver's pages. All other links open in the person's own browser. Returns
 * the set of open popups.
 */
export const configurePopups = (
  window: WebWindow,
  { dialogs, openExternal }: PopupShell,
  options: PopupOptions = {},
): ReadonlySet<WebWindow> =>
  governPopups(window, {
    ...options,
    dialogs,
    allows: isNaverPage,
    refused(url) {
      if (isHttps(url)) openExternal(url).catch(() => {})
    },
  })
