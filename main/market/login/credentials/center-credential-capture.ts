import type { WebPage } from '../../../../platform/shell'
import watcherText from '../../../../in-page/login/login-form-watcher?text'
import type { CapturedCredential } from '../../../../shared/account/center-credential'
import { SECOND } from '../../../../shared/base/time'
import { type CenterLoginForm, formAt } from '../../../../shared/market/center-login-form'
import type { Clock } from '../../../base/clock'
import { pageScript } from '../../../base/page-script'
import { addressOf } from '../../center/page-address'

const watcher = pageScript<typeof import('../../../../in-page/login/login-form-watcher')>(watcherText)
const WORLD = 'login-form'
/** A form that is accepted leads on within this time. Later the person has logged in in another way, such as by phone. */
const ANSWERED_WITHIN_MS = 10 * SECOND

/**
 * Remembers what a person types into a login window. It arrives through a channel that the page's own scripts can't
 * reach, and is kept in memory only, while the window is open.
 */
export class CenterCredentialCapture {
  #latest: CapturedCredential | undefined
  /** What was sent last, until something shows that it was refused. */
  #sent: { credential: CapturedCredential; at: number } | undefined
  #accepted: CapturedCredential | undefined
  /** All that was sent in this window. */
  readonly #tried: CapturedCredential[] = []

  constructor(
    private readonly forms: readonly CenterLoginForm[],
    private readonly clock: Pick<Clock, 'now'>,
  ) {}

  /** Watches the page until it closes. Call it before the page's first load ends. */
  attach(page: WebPage) {
    page.onIsolatedMessage(WORLD, ({ text, frameUrl }) => {
      if (formAt(this.forms, new URL(frameUrl))) this.#hear(text)
    })
    page.onNavigation(({ kind, mainFrame, url }) => {
      if (!mainFrame) return
      const isForm = formAt(this.forms, addressOf(url)) !== undefined
      if (kind === 'navigate' && isForm) this.#sent = undefined
      else if ((kind === 'navigate' || kind === 'in-page') && !isForm) this.#accept()
      if (!['document', 'finish', 'in-page'].includes(kind)) return
      // This fails when the page has already moved on. The next document is watched too.
      page.runIsolated(WORLD, watcher.call('watchLoginForm', this.forms)).catch(() => {})
    })
    // An identity check follows the right password only.
    page.onPopup(() => this.#accept())
  }

  /** What was typed last. */
  latest(): CapturedCredential | undefined {
    return this.#latest
  }

  /** With what the login has finished. Undefined when the person has logged in in another way. */
  accepted(): CapturedCredential | undefined {
    this.#accept()
    return this.#accepted
  }

  /** Without a password that was sent in vain: after a few times marketplaces lock the account. */
  withoutRefused<Login extends CapturedCredential>(login: Login): Login {
    const { username, password } = login
    const wasSent = this.#tried.some((one) => one.username.trim() === username && one.password === password)
    return wasSent ? { ...login, password: '' } : login
  }

  #hear(text: string) {
    const told = parse(text)
    if (told === undefined) return
    const { act, ...credential } = told
    this.#latest = credential
    if (act === 'used') this.#sent = undefined
    if (act !== 'sent' || credential.password === '') return
    this.#sent = { credential, at: this.clock.now() }
    this.#tried.push(credential)
  }

  #accept() {
    const { credential, at } = this.#sent ?? {}
    this.#sent = undefined
    if (at !== undefined && this.clock.now() - at < ANSWERED_WITHIN_MS) this.#accepted = credential
  }
}

function parse(text: string): (CapturedCredential & { act: unknown }) | undefined {
  try {
    const { username, password, act } = Object(JSON.parse(text))
    return typeof username === 'string' && typeof password === 'string'
      ? { username, password, act }
      : undefined
  } catch {
    return undefined
  }
}
