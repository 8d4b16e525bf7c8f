import { randomBytes } from 'node:crypto'
import type { CDPSession } from 'puppeteer-core'
import { appPageScript } from './app-page-script'
import { PageReceiver } from './page-receiver'

interface AppBridgeParts {
  session: CDPSession
  /** Returns the id of the window's top frame. */
  mainFrame: () => string
  /** Only this page may send requests. */
  address: string
  bridge: string
  onCall(channel: string, args: unknown[]): Promise<unknown>
  openOutside(url: string): void
}

interface Message {
  id?: number
  channel?: string
  data?: unknown
  error?: string
}

/**
 * In characters. The browser drops the connection over a message of 100 MB, and a character takes up to three bytes.
 */
const LARGEST_MESSAGE = 30_000_000

/** Carries requests and events between the application's own page and the main process. */
export class AppBridge {
  readonly #door = `door${randomBytes(12).toString('hex')}`
  readonly #frames = new Map<number, string>()
  /** Whether the document of a script context is the application's own page. */
  readonly #checked = new Map<number, Promise<boolean>>()
  #receiver: PageReceiver | undefined
  /** Messages for a page that has just announced itself, until its receiving function is known. */
  #early: string[] = []

  constructor(private readonly parts: AppBridgeParts) {
    const { session } = parts
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.auxData?.isDefault) this.#frames.set(context.id, context.auxData.frameId)
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) =>
      this.#forget(executionContextId),
    )
    session.on('Runtime.executionContextsCleared', () => {
      for (const contextId of this.#frames.keys()) this.#forget(contextId)
    })
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== this.#door) return
      if (payload === '') this.#greet(executionContextId)
      else void this.#hear(executionContextId, payload)
    })
  }

  /** Must be called before the page is loaded. */
  async install(): Promise<void> {
    const { session, bridge } = this.parts
    const source = appPageScript(this.#door, bridge, LARGEST_MESSAGE)
    await Promise.all([
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: this.#door }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
    ])
  }

  emit(channel: string, payload: unknown): void {
    const text = JSON.stringify({ channel, data: payload })
    if (text.length > LARGEST_MESSAGE) throw new RangeError(`The event is too large: ${channel}`)
    this.#say(text)
  }

  #greet(contextId: number): void {
    if (this.#checked.has(contextId) || this.#frames.get(contextId) !== this.parts.mainFrame()) return
    this.#receiver = undefined
    this.#early = []
    const checked = this.#check(contextId)
    this.#checked.set(contextId, checked)
  }

  async #check(contextId: number): Promise<boolean> {
    const { session, address } = this.parts
    const evaluate = (expression: string) => session.send('Runtime.evaluate', { contextId, expression })
    const name = JSON.stringify(this.#door)
    try {
      const [place, receiver] = await Promise.all([
        // `location.href` cannot be faked by scripts of the page.
        evaluate('location.href'),
        evaluate(
          `(() => { const receive = globalThis[${name}]; delete globalThis[${name}]; return receive })()`,
        ),
      ])
      if (String(place.result.value).split(/[?#]/)[0] !== address) return false
      const { objectId } = receiver.result
      if (objectId === undefined) return false
      this.#receiver = new PageReceiver(session, contextId, objectId)
      for (const text of this.#early.splice(0)) this.#say(text)
      return true
    } catch {
      // The page has already navigated away.
      return false
    }
  }

  #forget(contextId: number): void {
    this.#frames.delete(contextId)
    this.#checked.delete(contextId)
  }

  async #hear(contextId: number, text: string): Promise<void> {
    if (!(await this.#checked.get(contextId))) return
    const message = parsed(text)
    if (typeof message.outside === 'string') {
      if (isHttps(message.outside)) this.parts.openOutside(message.outside)
      return
    }
    const { id, channel, args } = message
    if (typeof id !== 'number') return
    const answer = await this.#answer(text, channel, args)
    // Another document may be loaded now, whose requests have the same ids.
    if (this.#checked.has(contextId)) this.#say(sendable({ id, ...answer }))
  }

  async #answer(text: string, channel: unknown, args: unknown): Promise<Message> {
    if (text.length > LARGEST_MESSAGE) return { error: 'The request is too large.' }
    if (typeof channel !== 'string' || !Array.isArray(args))
      return { error: 'The request is not understood.' }
    try {
      return { data: await this.parts.onCall(channel, args) }
    } catch (error) {
      return { error: error instanceof Error ? error.message : String(error) }
    }
  }

  #say(text: string): void {
    if (this.#receiver === undefined) this.#early.push(text)
    else this.#receiver.send(text)
  }
}

function parsed(text: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' && value !== null ? { ...value } : {}
  } catch {
    return {}
  }
}

function sendable(message: Message): string {
  const { id } = message
  try {
    const text = JSON.stringify(message)
    return text.length > LARGEST_MESSAGE ? JSON.stringify({ id, error: 'The answer is too large.' }) : text
  } catch {
    return JSON.stringify({ id, error: 'The answer is no plain data.' })
  }
}

function isHttps(address: string): boolean {
  return URL.canParse(address) && new URL(address).protocol === 'https:'
}
