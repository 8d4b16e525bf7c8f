import type { Cookie, Navigation, WebPage, WebWindow, WindowEvent } from '../../../platform/shell'
import { Emitter } from '../../base/events'

export interface FakeLoginWindow {
  window: WebWindow
  page: WebPage
  /** The calls that the window has received, in order. */
  done: string[]
  /** Moves the page to this address and emits the event. */
  go(url: string, kind?: Navigation['kind'], mainFrame?: boolean): void
  /** Opens a popup from the page. */
  popup(url?: string): FakeLoginWindow
  tell(event: WindowEvent): void
  /** How many listeners are still registered. */
  listeners(): number
}

let lastId = 0

/** For tests: a login window whose navigation the test controls. */
export function fakeLoginWindow(address = 'about:blank'): FakeLoginWindow {
  const done: string[] = []
  const navigations = new Emitter<Navigation>()
  const popups = new Emitter<WebWindow>()
  const ended = new Emitter()
  const events = new Emitter<WindowEvent>()
  let url = address
  let destroyed = false

  const end = () => {
    if (destroyed) return
    destroyed = true
    ended.emit()
    events.emit('closed')
  }
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- what the login kit uses of a page
  const page = {
    id: ++lastId,
    url: () => url,
    isDestroyed: () => destroyed,
    destroy: end,
    onNavigation: navigations.on,
    onPopup: popups.on,
    onDestroyed: ended.on,
  } as Partial<WebPage> as WebPage
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- what the login kit uses of a window
  const window = {
    page,
    show: () => done.push('show'),
    focus: () => done.push('focus'),
    restore: () => done.push('restore'),
    close: end,
    destroy: end,
    isMinimized: () => false,
    isDestroyed: () => destroyed,
    on: (event, listener) => events.on((told) => told === event && listener()),
  } as Partial<WebWindow> as WebWindow

  return {
    window,
    page,
    done,
    go(to, kind = 'navigate', mainFrame = true) {
      if (mainFrame && kind !== 'start' && kind !== 'redirect') url = to
      navigations.emit({ kind, url: to, mainFrame })
    },
    popup(to) {
      const opened = fakeLoginWindow(to)
      popups.emit(opened.window)
      return opened
    },
    tell: events.emit.bind(events),
    listeners: () => [navigations, popups, ended, events].reduce((sum, { listeners }) => sum + listeners, 0),
  }
}

export function fakeCookies() {
  const changes = new Emitter<{ cookie: Cookie; removed: boolean }>()
  const set = (name: string, value: string, removed = false) =>
    changes.emit({
      cookie: {
        name,
        value,
        domain: 'market.example',
        hostOnly: false,
        path: '/',
        secure: true,
        httpOnly: true,
      },
      removed,
    })
  return { onChanged: changes.on, set, listeners: () => changes.listeners }
}
