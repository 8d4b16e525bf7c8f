import type { AppWindow, Shell } from '../../../platform/shell'
import bridge from '../../../page-bridge/bridge?text'
import { Emitter } from '../../base/events'
import { codeOf } from '../../base/errors'
import { diag } from '../../diagnostics/diag'
import type { WindowReturn } from './window-return'
import type { WindowPlace } from './window-state'

interface MainWindowDeps {
  shell: Pick<Shell, 'openAppWindow'>
  /** The page's HTML file. */
  page: string
  icon?: string
  place: WindowPlace
  /** Brings it back when it was lost. */
  returns: Pick<WindowReturn, 'again' | 'tell'>
  answer: (channel: string, args: unknown[]) => Promise<unknown>
}

/** Why a page has not loaded where that is no failure: it was closed, or it is gone and comes back. */
const ENDS = new Set<string | undefined>(['PAGE_GONE', 'PAGE_CRASHED'])

/** The one window of the application's own page. It can close and be opened again. */
export class MainWindow {
  readonly #pageShown = new Emitter()
  readonly #pageCrashed = new Emitter()
  readonly #pageGone = new Emitter()
  #window: AppWindow | undefined
  #isWanted = false
  #wasShown = false

  constructor(private readonly deps: MainWindowDeps) {}

  /** Undefined while it is closed. */
  readonly current = (): AppWindow | undefined => this.#window

  readonly isVisible = (): boolean => this.#window?.isVisible() ?? false

  /** It was opened, and nobody has closed it. If there is none nevertheless, it comes back. */
  readonly isWanted = (): boolean => this.#isWanted

  readonly onPageShown = this.#pageShown.on
  readonly onPageCrashed = this.#pageCrashed.on
  /** It was closed or has crashed. Nobody can answer in it any more. */
  readonly onPageGone = this.#pageGone.on

  /** Opens the window unless it is open. Resolves when its page has loaded or the window was closed. */
  async open({ hidden = false }: { hidden?: boolean } = {}): Promise<void> {
    this.#isWanted = true
    this.#window ??= this.#create(hidden)
    try {
      await this.#window.loaded
    } catch (error) {
      if (!ENDS.has(codeOf(error))) throw error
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
      .catch(() => {
        // Of a failure at the start the person hears anyway.
        if (this.#wasShown) this.deps.returns.tell()
      })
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
      if (this.#window !== window) return
      this.#window = undefined
      this.#pageGone.emit()
      if (window.lost === undefined) this.#isWanted = false
      else this.#bringBack(window)
    })
    window.onCrashed(() => {
      this.#pageCrashed.emit()
      this.#pageGone.emit()
      this.#bringBack(window)
    })
    this.#follow(window)
    return window
  }

  /** Loads its page again, or opens another one that is hidden if this one was. */
  #bringBack(window: AppWindow) {
    this.deps.returns.again(async () => {
      if (!window.isDestroyed()) {
        window.reload().catch(() => {}) // `#follow` hears of it.
        this.#follow(window)
      } else if (this.#window === undefined && this.#isWanted) await this.open(window.lost)
    })
  }

  /** Call it for each load of the page. */
  #follow(window: AppWindow) {
    const shown = () => {
      this.#wasShown = true
      this.#pageShown.emit()
    }
    const failed = (error: unknown) => {
      const errorCode = codeOf(error)
      if (ENDS.has(errorCode)) return
      const message = '코벨라 화면을 열지 못했습니다.'
      diag.log({
        level: 'error',
        area: 'app',
        operation: 'window',
        code: 'WINDOW_NOT_OPENED',
        message,
        errorCode,
      })
      // It stands there empty. A failure at the start is the caller's.
      if (this.#wasShown && !window.isDestroyed()) this.#bringBack(window)
    }
    window.loaded.then(shown, failed)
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
