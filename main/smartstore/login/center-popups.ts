import type { Shell } from '../../../platform/shell'
import { isHttps, type PopupOptions } from '../../market/login/popups'
import { isNaverPage } from '../hosts'

export type PopupShell = Pick<Shell, 'dialogs' | 'openExternal'>

/** Popups may show Naver's pages. All other links open in the person's own browser. */
export const naverPopups = ({ dialogs, openExternal }: PopupShell): Omit<PopupOptions, 'hidden'> => ({
  dialogs,
  allows: isNaverPage,
  refused(url) {
    if (isHttps(url)) openExternal(url).catch(() => {})
  },
})
