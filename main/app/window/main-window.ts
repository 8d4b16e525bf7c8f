import type { AppWindow, Shell } from '../../../platform/shell'
import bridge from '../../../page-bridge/bridge?text'
import { Emitter } from '../../base/events'
import { codeOf, reportStray } from '../../base/errors'
import type { WindowPlace } from './window-state'

interface MainWindowDeps {
  shell: Pick<Shell, 'openAppWindow'>
  /** The page's HTML file. */
  page: string
  icon?: string
  place: WindowPlace
  answer: (channel: string, args: unknown[]) => Promise<unknown>
}

/** The one window of the application's own page. It can close and be opened again. */
export class MainWindow {
  readonly #pageShown = new Emitter()
  #window: AppWindow | undefined

  constructor(private readonly deps: MainWindowDeps) {}

  /** Undefined while it is closed. */
  readonly current = (): AppWindow | undefined => this.#window

  readonly isVisible = (): boolean => this.#window?.isVisible() ?? false

  readonly onPageShown = this.#pageShown.on

  /** Opens the window unless it is open. Resolves when its page has loaded or the window was closed. */
  async open({ hidden = false }: { hidden?: boolean } = {}): Promise<void> {
    this.#window ??= this.#create(hidden)
    try {
      await this.#window.loaded
    } catch (error) {
      // The person closed the window or quit, which is not a failure.
      if (codeOf(error) !== 'PAGE_GONE') throw error
    }
  }

  /** Brings the window to the front, or opens it. */
  readonly showAppWindow = () => {
    this.open()
      .then(() => {
        if (this.#window?.isMinimized()) this.#window.restore()
        this.#window?.show()
        this.#window?.focus()
        return undefined
      })
      .catch(reportStray)
  }

  #create(hidden: boolean): AppWindow {
    const { shell, page, icon, place, answer } = this.deps
    const { maximized, ...bounds } = place.loadWindowState()
    const window = shell.openAppWindow({
      file: page,
      bridge,
      title: '코벨라',
      icon,
      bounds,
      show: !hidden,
      onCall: answer,
    })
    if (maximized) maximizeWhenShown(window, hidden)
    place.rememberWindowState(window)
    window.on('closed', () => {
      if (this.#window === window) this.#window = undefined
    })
    window.loaded.then(
      () => this.#pageShown.emit(),
      () => {}, // `open` reports it.
    )
    return window
  }
}

/** Waits with a hidden window, because maximizing would show it. */
function maximizeWhenShown(window: AppWindow, hidden: boolean) {
  if (!hidden) {
    window.maximize()
    return
  }
  const stop = window.on('show', () => {
    stop()
    window.maximize()
  })
}
