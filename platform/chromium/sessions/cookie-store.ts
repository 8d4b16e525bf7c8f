import type { CDPSession } from 'puppeteer-core'
import { type JarCookie, toJarCookie } from './cookie-record'

/**
 * We put this cookie into every context. If the browser's network process crashes alone, the context lives on but
 * loses all its cookies. Without the marker that would look as if the person had signed out everywhere.
 */
const marker: JarCookie = { name: 'complete', value: '1', domain: 'session.invalid', path: '/' }

/** If the network process crashes, the command never gets a response. */
const answerLimit = { timeout: 5_000 }

/** Returns the cookies of a context, or undefined when the context has lost them. */
export async function readCookies(root: CDPSession, contextId: string): Promise<JarCookie[] | undefined> {
  const { cookies } = await root.send('Storage.getCookies', { browserContextId: contextId }, answerLimit)
  if (!cookies.some(({ domain }) => domain === marker.domain)) return undefined
  return (
    cookies
      // A partitioned cookie without a site name cannot be restored.
      .filter(({ domain, partitionKeyOpaque }) => domain !== marker.domain && !partitionKeyOpaque)
      .map(toJarCookie)
  )
}

/** Puts saved cookies into a context. */
export async function restoreCookies(
  root: CDPSession,
  contextId: string,
  cookies: readonly JarCookie[],
): Promise<void> {
  const put = (some: JarCookie[]) =>
    root.send('Storage.setCookies', { browserContextId: contextId, cookies: some }, answerLimit)
  try {
    await put([...cookies, marker])
  } catch {
    // A newer browser may refuse one of them, and refuses all with it. So each is set alone.
    for (const cookie of cookies) await put([cookie]).catch(() => {})
    await put([marker])
  }
}
