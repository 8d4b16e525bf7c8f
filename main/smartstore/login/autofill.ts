import text from '../../../in-page/smartstore-login?text'
import type { WebPage } from '../../../platform/shell'
import type { SmartstoreCredential } from '../../../shared/account/center-credential'
import { type CenterLoginForm, formAt } from '../../../shared/market/center-login-form'
import type { Clock } from '../../base/clock'
import { pageScript } from '../../base/page-script'
import type { AutoLoginRun } from '../../market/login/auto-login'
import { addressOf } from '../hosts'
import { COMMERCE_FORM, NAVER_FORMS } from './login-forms'

const script = pageScript<typeof import('../../../in-page/smartstore-login')>(text)

interface LoginAutofillOptions {
  clock: Clock
  /** The login window's own page; all others are its popups. */
  page: WebPage
  credential: SmartstoreCredential
  /** Of a login without a person. */
  run?: AutoLoginRun
}

/** The page may have gone on to any other one, whose scripts must not see what is handed in. */
const WORLD = 'login-fill'

const TRIES = 11
const RETRY_MS = 500

/**
 * Puts the saved account into the forms of a login window. A person sends the form themselves; only a hidden login, as
 * long as it is hidden, also clicks.
 */
export class LoginAutofill {
  /** The work on each page, by its id. */
  readonly #chains = new Map<number, AbortController>()
  #stopped = false

  constructor(private readonly options: LoginAutofillOptions) {}

  /** Called whenever the window or a popup shows something new. What was being tried there before ends. */
  fill(page: WebPage) {
    this.#chains.get(page.id)?.abort()
    if (this.#stopped || page.isDestroyed()) return
    const chain = new AbortController()
    this.#chains.set(page.id, chain)
    // It ends early when the page goes on, or away.
    this.#work(page, chain.signal).catch(() => {})
  }

  stop() {
    this.#stopped = true
    for (const chain of this.#chains.values()) chain.abort()
  }

  async #work(page: WebPage, signal: AbortSignal) {
    const { credential, run } = this.options
    const { method } = credential
    const own = page === this.options.page
    const hidden = run?.hidden === true
    if (hidden && own && method === 'naver') {
      await this.#chooseNaverLogin(page, run, signal)
      return
    }
    const form = formAt(formsFor(hidden ? method : undefined, own), addressOf(page.url()))
    if (form === undefined) return
    const automatic = hidden && own === (method === 'commerce')
    const fill = automatic ? 'fillForm' : 'fillEmptyForm'
    const filled = await this.#retry(signal, async () => {
      const found = await page
        .runIsolated(WORLD, script.call(fill, form, credential))
        .catch(() => 'elsewhere')
      return found === 'missing' ? undefined : found
    })
    if (filled !== 'done' || !automatic || method === undefined || signal.aborted) return
    await run.submit(page, async () => {
      // The login may have ended while the page took in what was typed.
      return !this.#stopped && page.run(script.call('submitForm', form, method), { userGesture: true })
    })
  }

  async #chooseNaverLogin(page: WebPage, run: AutoLoginRun, signal: AbortSignal) {
    if (formAt([COMMERCE_FORM], addressOf(page.url())) === undefined) return
    const click = script.call('chooseNaverLogin', COMMERCE_FORM)
    await this.#retry(signal, async () => {
      if (!run.canSubmit(page)) return true
      return (await run.advanceStep(page, () => page.run(click, { userGesture: true }))) || undefined
    })
  }

  /** Tries until there is an answer: forms are drawn some time after their page has loaded. */
  async #retry<Answer>(signal: AbortSignal, attempt: () => Promise<Answer | undefined>) {
    for (let left = TRIES; left > 0; left--) {
      // oxlint-disable-next-line no-await-in-loop -- one try after another
      const answer = await attempt()
      if (answer !== undefined || left === 1) return answer
      // oxlint-disable-next-line no-await-in-loop
      await this.options.clock.sleep(RETRY_MS, signal)
    }
    return undefined
  }
}

/** A person may use any of the forms, a hidden login only that of its own way. */
function formsFor(method: SmartstoreCredential['method'], ownPage: boolean): readonly CenterLoginForm[] {
  if (method === 'commerce' && ownPage) return [COMMERCE_FORM]
  if (method === 'naver' && !ownPage) return NAVER_FORMS
  return [COMMERCE_FORM, ...NAVER_FORMS]
}
