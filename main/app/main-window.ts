import type { AppWindow, Shell } from '../../platform/shell'
import bridge from '../../page-bridge/bridge?text'
import { Emitter } from '../base/events'
import { reportStray } from '../base/errors'

interface MainWindowDeps {
  shell: Pick<Shell, 'openAppWindow'>
  /** The page's HTML file. */
  page: string
  answer: (channel: string, args: unknown[]) => Promise<unknown>
}

/** The one window of the application's own page. It can close and be opened again. */
export class MainWindow {
  readonly #pageShown = new Emitter()
  #window: AppWindow | undefined

  constructor(private readonly deps: MainWindowDeps) {}

  /** Undefined while there is none. */
  readonly current = (): AppWindow | undefined => this.#window

  readonly onPageShown = this.#pageShown.on

  /** Opens the window where there is none, and resolves when its page has loaded. */
  async open(): Promise<void> {
    this.#window ??= this.#create()
    await this.#window.loaded
  }

  /** Brings the window to the front, or opens it. */
  readonly show = () => {
    if (this.#window === undefined) {
      this.open().catch(reportStray)
      return
    }
    if (this.#window.isMinimized()) this.#window.restore()
    this.#window.show()
    this.#window.focus()
  }

  #create(): AppWindow {
    const { shell, page, answer } = this.deps
    const window = shell.openAppWindow({
      file: page,
      bridge,
      title: '코벨라',
      bounds: { width: 1280, height: 800, minWidth: 960, minHeight: 600 },
      show: true,
      onCall: answer,
    })
    window.on('closed', () => {
      if (this.#window === window) this.#window = undefined
    })
    window.loaded.then(
      () => this.#pageShown.emit(),
      () => {}, // `open` tells.
    )
    return window
  }
}
