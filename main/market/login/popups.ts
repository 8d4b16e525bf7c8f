import type { Dialogs, WebWindow } from '../../../platform/shell'
import { guardCenterUnload } from '../center/leave-guard'

export interface PopupOptions {
  dialogs: Pick<Dialogs, 'ask'>
  /** Whether popups may show this address. */
  allows: (url: string) => boolean
  /** Called with addresses that no popup may show. */
  refused?: (url: string) => void
  /** Called for each popup before its first page has loaded. */
  onPopup?: (popup: WebWindow) => void
  /** Whether popups that open now should be hidden. */
  hidden?: () => boolean
}

/**
 * Says which popups a window of a seller center may open, and guards unsaved changes in all of them. Returns the set of
 * open popups.
 */
export function governPopups(window: WebWindow, options: PopupOptions): ReadonlySet<WebWindow> {
  const { dialogs, allows, refused, onPopup, hidden = () => false } = options
  const popups = new Set<WebWindow>()
  const govern = (opener: WebWindow) => {
    guardCenterUnload(opener, dialogs)
    opener.page.onWindowOpen((url) => {
      if (url === 'about:blank' || allows(url)) return { show: !hidden() }
      refused?.(url)
      return 'deny'
    })
    opener.page.onPopup((popup) => {
      popups.add(popup)
      popup.on('closed', () => popups.delete(popup))
      popup.page.beforeNavigation(allows)
      govern(popup)
      onPopup?.(popup)
    })
  }
  govern(window)
  return popups
}

export const isHttps = (url: string): boolean => URL.canParse(url) && new URL(url).protocol === 'https:'
