import { endContext } from '../browser/context-end'
import type { BrowserProcess, HeldContext } from '../parts'
import { connectionsOf } from './connections'

/** Opens a context for windows that need no login. Nothing of it is saved. */
export async function holdTemporary(browser: BrowserProcess): Promise<HeldContext> {
  const root = await browser.root()
  const { browserContextId } = await root.send('Target.createBrowserContext')
  return {
    contextId: browserContextId,
    watch() {},
    connections: connectionsOf(browser, browserContextId),
    release: () => void endContext(root, browserContextId).catch(() => {}),
  }
}
