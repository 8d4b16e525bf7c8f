import type { Shell, WebWindow } from '../../../platform/shell'
import { guardCenterUnload } from '../../market/leave-guard'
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
export function configurePopups(
  window: WebWindow,
  shell: PopupShell,
  { onPopup, hidden = () => false }: PopupOptions = {},
): ReadonlySet<WebWindow> {
  const popups = new Set<WebWindow>()
  const govern = ({ page }: WebWindow) => {
    page.onWindowOpen((url) => {
      if (url === 'about:blank' || isNaverPage(url)) return { show: !hidden() }
      if (URL.canParse(url) && new URL(url).protocol === 'https:') shell.openExternal(url).catch(() => {})
      return 'deny'
    })
    page.onPopup((popup) => {
      popups.add(popup)
      popup.on('closed', () => popups.delete(popup))
      popup.page.beforeNavigation(isNaverPage)
      guardCenterUnload(popup, shell.dialogs)
      govern(popup)
      onPopup?.(popup)
    })
  }
  guardCenterUnload(window, shell.dialogs)
  govern(window)
  return popups
}
