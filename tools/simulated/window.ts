import { Emitter } from '../../main/base/events'
import type { AppWindow, AppWindowOptions, Bounds, WebWindow, WindowEvent } from '../../platform/shell'
import type { SimulatedPage } from './page'

type Place = Partial<Bounds> & Pick<Bounds, 'width' | 'height'>

/** A window that stands on no screen. Nobody can minimise it. */
export class SimulatedWindow implements WebWindow {
  readonly #events = new Emitter<WindowEvent>()
  #isVisible: boolean
  #isMaximized = false

  constructor(
    readonly page: SimulatedPage,
    private readonly place: Place & { show: boolean },
  ) {
    this.#isVisible = place.show
    page.onDestroyed(() => this.#events.emit('closed'))
  }

  show() {
    this.#isVisible = true
    this.#events.emit('show')
  }

  hide() {
    this.#isVisible = false
  }

  focus() {
    this.#events.emit('focus')
  }

  maximize() {
    this.#isMaximized = true
    this.#events.emit('maximize')
  }

  restore() {}

  close() {
    this.destroy()
  }

  destroy() {
    this.page.destroy()
  }

  isVisible = () => this.#isVisible && !this.isDestroyed()
  isMinimized = () => false
  isMaximized = () => this.#isMaximized
  isDestroyed = () => this.page.isDestroyed()

  normalBounds(): Bounds {
    const { x = 0, y = 0, width, height } = this.place
    return { x, y, width, height }
  }

  on(event: WindowEvent, listener: () => void) {
    return this.#events.on((happened) => {
      if (happened === event) listener()
    })
  }
}

/** The application's own window, without its page: `call` asks in its place. */
export class SimulatedAppWindow extends SimulatedWindow implements AppWindow {
  readonly loaded = Promise.resolve()
  /** Nothing crashes here. */
  readonly lost = undefined
  onCrashed = () => () => {}
  async reload() {}

  constructor(
    page: SimulatedPage,
    private readonly options: AppWindowOptions,
  ) {
    super(page, { ...options.bounds, show: options.show })
  }

  emit() {}

  async capture(): Promise<Uint8Array> {
    throw new Error('There is nothing to see')
  }

  /** Sends a request as the page does. Returns what it would get. */
  async call(channel: string, ...args: unknown[]): Promise<unknown> {
    return plain(await this.options.onCall(channel, plain(args)))
  }
}

/** Data as it arrives in another process. */
const plain = <Value>(value: Value): Value =>
  value === undefined ? value : JSON.parse(JSON.stringify(value))
