import type { CDPSession, Protocol } from 'puppeteer-core'
import type { Connections } from '../parts'

/**
 * Runs work during which the browser sends none of the page's changing requests twice. It only repeats a request on a
 * connection that was used before, so each gets a new one.
 */
export async function sendingOnce<T>(
  session: CDPSession,
  connections: Connections,
  work: () => Promise<T>,
): Promise<T> {
  const send = async ({ requestId, request }: Protocol.Fetch.RequestPausedEvent) => {
    // Where the browser does not let us, the request must be sent nevertheless.
    if (request.method !== 'GET') await connections.closeIdle().catch(() => {})
    await session.send('Fetch.continueRequest', { requestId })
  }
  // Fails when the page has closed meanwhile.
  const paused = (event: Protocol.Fetch.RequestPausedEvent) => void send(event).catch(() => {})
  session.on('Fetch.requestPaused', paused)
  try {
    await session.send('Fetch.enable')
    return await work()
  } finally {
    session.off('Fetch.requestPaused', paused)
    session.send('Fetch.disable').catch(() => {})
  }
}
