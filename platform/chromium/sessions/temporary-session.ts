import type { BrowserProcess, HeldContext } from '../parts'

/** Opens a context for windows that need no login. Nothing of it is saved. */
export async function holdTemporary(browser: BrowserProcess): Promise<HeldContext> {
  const root = await browser.root()
  const { browserContextId } = await root.send('Target.createBrowserContext')
  return {
    contextId: browserContextId,
    watch() {},
    release: () => void root.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {}),
  }
}
