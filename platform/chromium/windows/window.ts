import type { CDPSession, Protocol } from 'puppeteer-core'
import type { Bounds, Unsubscribe, WebWindow, WindowEvent } from '../../shell'
import { withDeadline } from '../deadline'
import { Listeners } from '../../listeners'
import type { ChromiumPage } from './page'
import type { PageTarget } from './page-targets'

type State = NonNullable<Protocol.Browser.Bounds['windowState']>

export interface WindowParts {
  page: ChromiumPage
  shown: boolean
  bounds: Bounds
  /** The window stands already, as the page that opened it wished; it is hidden now if it shall be. */
  popup?: PageTarget
}

/** Nobody tells us that a window was moved: it is looked at while someone wants to know. */
const LOOK_EVERY_MS = 1_000
const COMMAND_LIMIT_MS = 10_000
const STUCK_AFTER_MS = 5_000
const world = 'window-events'

export class ChromiumWindow implements WebWindow {
  readonly page: ChromiumPage
  #shown: boolean
  #state: State
  #normal: Bounds
  /** What the last look found; events tell what has changed since. */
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

  /** As far as the system allows: a window without a picture, in the list of windows only. */
  hide(): void {
    if (this.isDestroyed() || !this.#shown) return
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

  /** A maximised window stays as it is. */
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

  /** Moves it there; what is left out stays as it is. */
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
    // A page that is stuck in a script can neither answer nor be asked.
    setTimeout(() => {
      if (!asked) this.destroy()
    }, STUCK_AFTER_MS).unref()
    await session.send('Page.close')
  }

  /** Before the page is ready, so that a hidden window is seen as briefly as can be. */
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
      // From one special state to another the way leads over the normal one.
      if (bounds.windowState !== 'normal' && state !== 'normal') await setState(root, windowId, 'normal')
      await setState(root, windowId, state)
    })
  }

  /** One command after the other, as they were given. */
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

  /** A page in a hidden window works as if it were seen: it draws, and its timers run. */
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
    if (this.isDestroyed()) return
    this.#lookTimer ??= setInterval(
      () => this.#shown && this.#do((...window) => this.#look(...window)),
      LOOK_EVERY_MS,
    ).unref()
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
    // A minimised window tells where it will stand again, a maximised one does not.
    if (!maximized && windowState !== 'fullscreen') this.#normal = { x: left, y: top, width, height }
    this.#seen = { ...this.#normal, maximized }
    return this.#seen
  }
}

async function setState(root: CDPSession, windowId: number, windowState: State): Promise<void> {
  await root.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
}
