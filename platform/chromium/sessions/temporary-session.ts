import type { BrowserProcess, HeldContext } from '../parts'

/** For windows that are no login: nothing of it is kept. */
export async function holdTemporary(browser: BrowserProcess): Promise<HeldContext> {
  const root = await browser.root()
  const { browserContextId } = await root.send('Target.createBrowserContext')
  return {
    contextId: browserContextId,
    watch() {},
    release: () => void root.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {}),
  }
}
