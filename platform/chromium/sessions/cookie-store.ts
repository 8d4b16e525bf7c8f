import type { CDPSession } from 'puppeteer-core'
import { type JarCookie, toJarCookie } from './cookie-record'

/**
 * Stands in every context. The browser's network process may crash alone: the context lives on then, but has lost all
 * cookies, and without this one that would look like a person who signed out everywhere.
 */
const marker: JarCookie = { name: 'complete', value: '1', domain: 'session.invalid', path: '/' }

/** A network process that crashes leaves the question without an answer. */
const answerLimit = { timeout: 5_000 }

/** The cookies of a context; undefined when it has lost them. */
export async function readCookies(root: CDPSession, contextId: string): Promise<JarCookie[] | undefined> {
  const { cookies } = await root.send('Storage.getCookies', { browserContextId: contextId }, answerLimit)
  if (!cookies.some(({ domain }) => domain === marker.domain)) return undefined
  return (
    cookies
      // The browser names no site for a cookie of a nameless one, and takes none back.
      .filter(({ domain, partitionKeyOpaque }) => domain !== marker.domain && !partitionKeyOpaque)
      .map(toJarCookie)
  )
}

/** Gives a context the cookies it is to hold. */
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
    // One that a newer browser refuses must not cost the others.
    for (const cookie of cookies) await put([cookie]).catch(() => {})
    await put([marker])
  }
}
