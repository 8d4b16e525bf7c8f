import type { CDPSession } from 'puppeteer-core'
import type { PageNavigation } from './navigation'

export type WorldListener = (message: { text: string; frameUrl: string }) => void

interface Place {
  world: string
  loader: string
  url: string
}

/** Isolated script worlds: they share the page's document, but no script objects. */
export class IsolatedWorlds {
  readonly #listeners = new Map<string, Set<WorldListener>>()
  readonly #places = new Map<number, Place>()
  #enabled = false

  constructor(
    private readonly session: CDPSession,
    private readonly navigation: PageNavigation,
  ) {}

  /** Returns the context id of this world in the current document. */
  async enter(worldName: string): Promise<number> {
    const frameId = this.navigation.mainFrame
    return (await this.session.send('Page.createIsolatedWorld', { frameId, worldName })).executionContextId
  }

  async listen(world: string, listener: WorldListener): Promise<void> {
    const listeners = this.#listeners.get(world)
    if (listeners !== undefined) {
      listeners.add(listener)
      return
    }
    this.#listeners.set(world, new Set([listener]))
    const enabled = this.#enable()
    await this.session.send('Runtime.addBinding', { name: 'tell', executionContextName: world })
    await enabled
  }

  unlisten(world: string, listener: WorldListener): void {
    this.#listeners.get(world)?.delete(listener)
  }

  /** Runs a script in that world of the current and every later document. */
  async install(worldName: string, source: string): Promise<void> {
    const script = { worldName, source, runImmediately: true }
    await this.session.send('Page.addScriptToEvaluateOnNewDocument', script)
  }

  async #enable(): Promise<void> {
    if (this.#enabled) return
    this.#enabled = true
    this.session.on('Runtime.executionContextCreated', ({ context }) => {
      const { loader, url } = this.navigation
      this.#places.set(context.id, { world: context.name, loader, url })
    })
    this.session.on('Runtime.executionContextDestroyed', ({ executionContextId }) =>
      this.#places.delete(executionContextId),
    )
    this.session.on('Runtime.executionContextsCleared', () => this.#places.clear())
    this.session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const place = this.#places.get(executionContextId)
      if (name !== 'tell' || place === undefined) return
      const frameUrl = place.loader === this.navigation.loader ? this.navigation.url : place.url
      for (const listener of this.#listeners.get(place.world) ?? []) listener({ text: payload, frameUrl })
    })
    await this.session.send('Runtime.enable')
  }
}
