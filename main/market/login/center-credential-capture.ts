import type { WebPage } from '../../../platform/shell'
import watcherText from '../../../in-page/login-form-watcher?text'
import type { CapturedCredential } from '../../../shared/account/center-credential'
import { type CenterLoginForm, formAt } from '../../../shared/market/center-login-form'
import { pageScript } from '../../base/page-script'

const watcher = pageScript<typeof import('../../../in-page/login-form-watcher')>(watcherText)
const WORLD = 'login-form'

/**
 * Learns the account that a person types into a login window. What was typed comes over a channel that the page's own
 * scripts cannot reach, and lives in memory as long as the window.
 */
export class CenterCredentialCapture {
  #latest: CapturedCredential | undefined

  constructor(private readonly forms: readonly CenterLoginForm[]) {}

  /** Watches the page for the rest of its life. Called before its first load ends. */
  attach(page: WebPage) {
    page.onIsolatedMessage(WORLD, ({ text, frameUrl }) => {
      if (formAt(this.forms, new URL(frameUrl))) this.#latest = parse(text) ?? this.#latest
    })
    page.onNavigation(({ kind, mainFrame }) => {
      if (!mainFrame || (kind !== 'finish' && kind !== 'in-page')) return
      // The page may have gone on already; its next document is watched too.
      page.runIsolated(WORLD, watcher.call('watchLoginForm', this.forms)).catch(() => {})
    })
  }

  /** As it was typed last. */
  latest(): CapturedCredential | undefined {
    return this.#latest
  }
}

function parse(text: string): CapturedCredential | undefined {
  try {
    const { username, password } = Object(JSON.parse(text))
    return typeof username === 'string' && typeof password === 'string' ? { username, password } : undefined
  } catch {
    return undefined
  }
}
