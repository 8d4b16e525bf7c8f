import { setImmediate as nextTurn } from 'node:timers/promises'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import type { CDPSession } from 'puppeteer-core'

const pack = promisify<string, Buffer>(gzip)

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
    // It gets into the page while the one before is on its way.
    const held = nextTurn()
      .then(() => pack(text))
      .then((packed) => this.#hold(packed))
    const last = (this.#last ?? Promise.resolve()).then(async () => this.#handOver(await held))
    this.#last = last
    void last.finally(() => {
      if (this.#last === last) this.#last = undefined
    })
  }

  /**
   * A command takes the browser a quarter of a second for each megabyte, so the text is packed. The browser also compiles
   * what a command says, and keeps the texts of whole scripts for a long time: a busy shop's orders would fill gigabytes.
   * It keeps none that are meant to be typed at its console, as `replMode` says.
   */
  async #hold(packed: Buffer): Promise<string | undefined> {
    const { session, contextId } = this
    const expression = `['${packed.toString('base64')}']`
    const command = { contextId, expression, replMode: true, silent: true }
    // The page hears nothing as long as one of its questions is open, which may be all night.
    const answer = await session.send('Runtime.evaluate', command, { timeout: 0 }).catch(() => undefined)
    return answer?.result.objectId
  }

  async #handOver(objectId: string | undefined) {
    // The page has gone.
    if (objectId === undefined) return
    await this.#call('function (held) { return this(held.pop(), true) }', { objectId })
    void this.session.send('Runtime.releaseObject', { objectId }, { timeout: 0 }).catch(() => {})
  }

  async #call(functionDeclaration: string, argument: { value: string } | { objectId: string }) {
    const { session, objectId } = this
    const call = { objectId, functionDeclaration, arguments: [argument], silent: true, awaitPromise: true }
    await session.send('Runtime.callFunctionOn', call, { timeout: 0 }).catch(() => {})
  }
}
