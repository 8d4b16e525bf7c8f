import type { CDPSession, Protocol } from 'puppeteer-core'
import type { Bounds, Unsubscribe, WebWindow, WindowEvent } from '../../shell'
import { withDeadline } from '../deadline'
import { Listeners } from '../../listeners'
import type { ChromiumPage } from './page'
import type { PageTarget } from './page-targets'

type State = NonNullable<Protocol.Browser.Bounds['windowState']>

interface WindowParts {
  page: ChromiumPage
  shown: boolean
  bounds: Bounds
  /** Set when a page opened this window: it already exists, and is hidden now if `shown` is false. */
  popup?: PageTarget
}

/**
 * The browser does not report moved windows, so their bounds are read at this interval while somebody listens. Its page
 * knows of everything else.
 */
const LOOK_EVERY_MS = 15_000
const COMMAND_LIMIT_MS = 10_000
const STUCK_AFTER_MS = 5_000
const world = 'window-events'
const placeWorld = 'window-place'
const REPORT_CHANGES = `
  for (const event of ['resize', 'blur', 'visibilitychange']) addEventListener(event, () => tell(event), true)`

export class ChromiumWindow implements WebWindow {
  readonly page: ChromiumPage
  #shown: boolean
  #state: State
  #normal: Bounds
  /** The bounds of the last reading. Events are fired for what has changed since. */
  #seen: (Bounds & { maximized: boolean }) | undefined
  #last: Promise<unknown> = Promise.resolve()
  #lookTimer: NodeJS.Timeout | undefined
  #focusWatched = false
  readonly #events = new Map<WindowEvent, Listeners>()

  constructor({ page, shown, bounds, popup }: WindowParts) {
    this.page = page
    this.#shown = shown
    this.#normal = bounds
    this.#state = shown ? 'normal' : 'minimized'
    if (!shown) this.#emulateFocus(true)
    if (popup !== undefined) this.#takeOver(popup)
    page.onDestroyed(() => {
      clearInterval(this.#lookTimer)
      this.#tell('closed')
    })
  }

  show(): void {
    if (this.isDestroyed()) return
    const hidden = !this.#shown
    this.#shown = true
    if (!hidden) return
    this.#emulateFocus(false)
    this.restore()
    this.#tell('show')
  }

  /** The browser cannot hide a window. Minimised it is at least off the screen, though still in the task bar. */
  hide(): void {
    if (this.isDestroyed()) return
    // Also when it is hidden already: the person may have brought it back from the task bar.
    this.#shown = false
    this.#setState('minimized')
    this.#emulateFocus(true)
  }

  focus(): void {
    if (!this.#shown) return
    this.restore()
    this.#do(async () => {
      const { session } = await this.page.ready
      await session.send('Page.bringToFront')
    })
  }

  /** Leaves a maximised window maximised. */
  restore(): void {
    if (!this.#shown) return
    if (this.#state === 'minimized') this.#state = 'normal'
    this.#do(async (root, windowId) => {
      const { bounds } = await root.send('Browser.getWindowBounds', { windowId })
      if (bounds.windowState === 'minimized') await setState(root, windowId, 'normal')
    })
  }

  maximize(): void {
    if (this.#shown) this.#setState('maximized')
  }

  /** Missing values stay as they are. */
  place({ x: left, y: top, width, height }: Partial<Bounds>): void {
    this.#do(async (root, windowId) => {
      await root.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
      this.#remember((await root.send('Browser.getWindowBounds', { windowId })).bounds)
    })
  }

  close(): void {
    this.#askToClose().catch(() => {})
  }

  destroy(): void {
    this.page.destroy()
  }

  isVisible(): boolean {
    return this.#shown && !this.isDestroyed()
  }

  isMinimized(): boolean {
    return this.#shown && this.#state === 'minimized'
  }

  isMaximized(): boolean {
    return this.#state === 'maximized'
  }

  isDestroyed(): boolean {
    return this.page.isDestroyed()
  }

  normalBounds(): Bounds {
    return { ...this.#normal }
  }

  on(event: WindowEvent, listener: () => void): Unsubscribe {
    const listeners = this.#events.get(event) ?? new Listeners()
    this.#events.set(event, listeners)
    if (event === 'focus') this.#watchFocus()
    else if (event !== 'closed' && event !== 'show') this.#watchPlace()
    return listeners.add(listener)
  }

  async #askToClose(): Promise<void> {
    const { session } = await this.page.ready
    let asked = false
    session.once('Page.javascriptDialogOpening', () => {
      asked = true
    })
    // A page that is stuck in a script neither closes nor asks.
    setTimeout(() => {
      if (!asked) this.destroy()
    }, STUCK_AFTER_MS).unref()
    await session.send('Page.close')
  }

  /** Runs before the page is ready, so that a window that should be hidden is visible only for a moment. */
  #takeOver({ id: targetId, root }: PageTarget): void {
    this.#queue(async () => {
      const { windowId, bounds } = await root.send('Browser.getWindowForTarget', { targetId })
      if (!this.#shown) await setState(root, windowId, 'minimized')
      this.#remember(bounds)
    })
  }

  #tell(event: WindowEvent): void {
    this.#events.get(event)?.call()
  }

  #setState(state: State): void {
    this.#state = state
    this.#do(async (root, windowId) => {
      const { bounds } = await root.send('Browser.getWindowBounds', { windowId })
      if (bounds.windowState === state) return
      // The browser refuses to change from one special state to another directly.
      if (bounds.windowState !== 'normal' && state !== 'normal') await setState(root, windowId, 'normal')
      await setState(root, windowId, state)
    })
  }

  /** Runs the commands one after the other, in the order of the calls. */
  #do(command: (root: CDPSession, windowId: number) => Promise<void>): void {
    const run = async () => {
      const { target } = await this.page.ready
      if (this.isDestroyed()) return
      const { windowId } = await target.root.send('Browser.getWindowForTarget', { targetId: target.id })
      await command(target.root, windowId)
    }
    this.#queue(run)
  }

  #queue(work: () => Promise<void>): void {
    this.#last = this.#last
      .then(() => withDeadline(work(), COMMAND_LIMIT_MS, 'The window did not answer.'))
      .catch(() => {})
  }

  /** Without it a page in a hidden window would not draw, and its timers would be slowed down. */
  #emulateFocus(enabled: boolean): void {
    this.page.ready
      .then(({ session }) => session.send('Emulation.setFocusEmulationEnabled', { enabled }))
      .catch(() => {})
  }

  #watchFocus(): void {
    if (this.#focusWatched) return
    this.#focusWatched = true
    this.page.onIsolatedMessage(world, () => {
      if (this.#shown) this.#tell('focus')
    })
    this.page.ready
      .then(({ worlds }) => worlds.install(world, "addEventListener('focus', () => tell('focus'))"))
      .catch(() => {})
  }

  #watchPlace(): void {
    if (this.isDestroyed() || this.#lookTimer !== undefined) return
    const look = () => {
      if (this.#shown) this.#do((...window) => this.#look(...window))
    }
    this.#lookTimer = setInterval(look, LOOK_EVERY_MS).unref()
    this.page.onIsolatedMessage(placeWorld, look)
    this.page.ready.then(({ worlds }) => worlds.install(placeWorld, REPORT_CHANGES)).catch(() => {})
    // Later readings are compared with this one.
    look()
  }

  async #look(root: CDPSession, windowId: number): Promise<void> {
    const before = this.#seen
    const now = this.#remember((await root.send('Browser.getWindowBounds', { windowId })).bounds)
    if (before === undefined) return
    if (now.maximized !== before.maximized) this.#tell(now.maximized ? 'maximize' : 'unmaximize')
    if (now.x !== before.x || now.y !== before.y) this.#tell('move')
    if (now.width !== before.width || now.height !== before.height) this.#tell('resize')
  }

  #remember({ left = 0, top = 0, width = 0, height = 0, windowState = 'normal' }: Protocol.Browser.Bounds) {
    const maximized = windowState === 'maximized'
    this.#state = windowState
    // For a minimised window the browser reports where it will be restored, for a maximised one it does not.
    if (!maximized && windowState !== 'fullscreen') this.#normal = { x: left, y: top, width, height }
    this.#seen = { ...this.#normal, maximized }
    return this.#seen
  }
}

async function setState(root: CDPSession, windowId: number, windowState: State): Promise<void> {
  await root.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
}
