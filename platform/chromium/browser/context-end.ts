import { setTimeout as pause } from 'node:timers/promises'
import type { CDPSession } from 'puppeteer-core'

const LOOK_MS = 10
/** One that is stuck in a script takes half a second. */
const CLOSED_WITHIN_MS = 5_000

/**
 * Ends a context of the browser, its pages first. Hidden pages would outlive it, and the browser dies of that a minute
 * later.
 */
export async function endContext(root: CDPSession, browserContextId: string): Promise<void> {
  await closePages(root, browserContextId)
  await root.send('Target.disposeBrowserContext', { browserContextId })
  // One may have opened at the last moment.
  await closePages(root, browserContextId)
}

async function closePages(root: CDPSession, contextId: string) {
  const pages = async () => {
    const { targetInfos } = await root.send('Target.getTargets')
    const own = targetInfos.filter(({ browserContextId }) => browserContextId === contextId)
    // Workers end with their pages.
    return own.filter(({ type }) => !type.endsWith('worker'))
  }
  const end = performance.now() + CLOSED_WITHIN_MS
  let left = await pages()
  for (const { targetId } of left) root.send('Target.closeTarget', { targetId }).catch(() => {})
  while (left.length > 0 && performance.now() < end) {
    await pause(LOOK_MS)
    left = await pages()
  }
}
