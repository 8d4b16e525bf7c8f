/** Sent when the remaining set-up steps may have changed: the notification centre reads them again. */
export const SETUP_CHANGED = 'kovela:setup-changed'

export const notifySetupChanged = () => dispatchEvent(new Event(SETUP_CHANGED))

/** Sent when the maker has accepted an error report: the list of sent reports is read again. */
export const REPORT_SENT = 'kovela:report-sent'

/** Sent when a dialog or drawer has closed, and perhaps another one has opened in its place. */
export const COVER_CLOSED = 'kovela:cover-closed'

declare global {
  interface WindowEventMap {
    [COVER_CLOSED]: Event
    [SETUP_CHANGED]: Event
    [REPORT_SENT]: Event
  }
}

/** Marks a bar of tabs or filters. Its pressed buttons tell what the seller is looking at. */
export function markTabs(bar: HTMLElement): void {
  bar.dataset.tabs = ''
}
