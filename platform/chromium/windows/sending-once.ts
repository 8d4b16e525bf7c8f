import { setTimeout as pause } from 'node:timers/promises'
import type { CDPSession, Protocol } from 'puppeteer-core'
import type { Connections } from '../parts'

/** A request that hangs must not keep a change from being sent. */
const LONGEST_WAIT_MS = 2000
const LOOK_MS = 5

/** Which requests of a page have a connection. Create it before the page sends any. */
export class OpenRequests {
  readonly #open = new Set<string>()
  /** Stopped by us before they got a connection. */
  readonly #held = new Set<string>()

  constructor(session: CDPSession) {
    session.on('Network.requestWillBeSent', ({ requestId }) => void this.#open.add(requestId))
    for (const event of ['Network.loadingFinished', 'Network.loadingFailed'] as const) {
      session.on(event, ({ requestId }) => void this.#open.delete(requestId))
    }
  }

  hold(requestId: string) {
    this.#held.add(requestId)
  }

  release(requestId: string) {
    this.#held.delete(requestId)
  }

  /** Resolves when all have ended, or after a while. */
  async ended() {
    const end = Date.now() + LONGEST_WAIT_MS
    const isOpen = () => [...this.#open].some((requestId) => !this.#held.has(requestId))
    while (isOpen() && Date.now() < end) await pause(LOOK_MS)
  }
}

/**
 * Runs work during which the browser sends none of the page's changing requests twice. It only repeats a request on a
 * connection that was used before, so each gets a new one. The page's other requests wait meanwhile: as soon as one ends,
 * the change could get its connection.
 */
export async function sendingOnce<T>(
  session: CDPSession,
  { connections, requests }: { connections: Connections; requests: OpenRequests },
  work: () => Promise<T>,
): Promise<T> {
  connections.prepare()
  let change = Promise.resolve()
  const sendOn = async ({ requestId, networkId = '' }: Protocol.Fetch.RequestPausedEvent) => {
    requests.release(networkId)
    await session.send('Fetch.continueRequest', { requestId })
  }
  const sendChange = async (event: Protocol.Fetch.RequestPausedEvent) => {
    await requests.ended()
    // Where the browser does not let us, the request must be sent nevertheless.
    await connections.closeIdle().catch(() => {})
    const answer = answered(session, event.networkId)
    await sendOn(event)
    await answer
  }
  const paused = (event: Protocol.Fetch.RequestPausedEvent) => {
    const { method } = event.request
    requests.hold(event.networkId ?? '')
    // All of them fail when the page has closed meanwhile.
    if (method === 'GET') void change.then(() => sendOn(event)).catch(() => {})
    // The browser asks another host whether it takes the change, which waits for the answer.
    else if (method === 'OPTIONS') void sendOn(event).catch(() => {})
    else change = change.then(() => sendChange(event)).catch(() => {})
  }
  session.on('Fetch.requestPaused', paused)
  try {
    await session.send('Fetch.enable')
    return await work()
  } finally {
    session.off('Fetch.requestPaused', paused)
    session.send('Fetch.disable').catch(() => {})
  }
}

/** Resolves when the request has an answer, or none will come. */
function answered(session: CDPSession, networkId?: string): Promise<void> {
  return new Promise((resolve) => {
    const events = ['Network.responseReceived', 'Network.loadingFailed'] as const
    const heard = ({ requestId }: { requestId: string }) => {
      if (requestId !== networkId) return
      for (const event of events) session.off(event, heard)
      resolve()
    }
    for (const event of events) session.on(event, heard)
  })
}
