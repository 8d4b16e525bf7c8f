import type { CDPSession } from 'puppeteer-core'

/** In characters. Smaller messages are not worth a second command. */
const LARGE = 50_000

/** Hands messages to the function with which the application's own page receives them. */
export class PageReceiver {
  /** The message before this one, while it or one before it is large. Nothing may overtake it. */
  #last: Promise<void> | undefined

  constructor(
    private readonly session: CDPSession,
    private readonly contextId: number,
    private readonly objectId: string,
  ) {}

  send(text: string): void {
    if (this.#last === undefined && text.length < LARGE) {
      void this.#call('function (text) { this(text) }', { value: text })
      return
    }
    const last = (this.#last ?? Promise.resolve()).then(() => this.#sendHeld(text))
    this.#last = last
    void last.finally(() => {
      if (this.#last === last) this.#last = undefined
    })
  }

  /**
   * The browser compiles what a command says, and keeps the texts of whole scripts for a long time: a busy shop's orders
   * would fill gigabytes. It keeps none that are meant to be typed at its console, as `replMode` says.
   */
  async #sendHeld(text: string): Promise<void> {
    const { session, contextId } = this
    try {
      const { result } = await session.send(
        'Runtime.evaluate',
        {
          contextId,
          // JSON has no line breaks of its own, and mostly other quotation marks.
          expression: `['${text.replace(/[\\']/g, '\\$&')}']`,
          replMode: true,
          silent: true,
        },
        // The page hears nothing as long as one of its questions is open, which may be all night.
        { timeout: 0 },
      )
      const { objectId } = result
      if (objectId === undefined) return
      void this.#call('function (held) { this(held.pop()) }', { objectId })
      await session.send('Runtime.releaseObject', { objectId }, { timeout: 0 })
    } catch {
      // The page has gone.
    }
  }

  async #call(functionDeclaration: string, argument: { value: string } | { objectId: string }) {
    const { session, objectId } = this
    await session
      .send('Runtime.callFunctionOn', {
        objectId,
        functionDeclaration,
        arguments: [argument],
        silent: true,
      })
      .catch(() => {})
  }
}
