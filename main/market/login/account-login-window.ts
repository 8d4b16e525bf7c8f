import type { AccountLoginForm } from '../../../in-page/account-login'
import type { Script, Shell, WebPage, WebWindow } from '../../../platform/shell'
import type { CapturedCredential, CenterCredential } from '../../../shared/account/center-credential'
import type { LoginScreen, LoginStatus, LoginWindowState } from '../../../shared/market/login'
import { type MarketplaceType, marketplaces } from '../../../shared/market/marketplace'
import type { Clock } from '../../base/clock'
import { AccountAutofill } from './account-autofill'
import { AutoLoginRun, bringToFront } from './auto-login'
import { CenterCredentialCapture } from './center-credential-capture'
import { loginSignalChanged } from './login-signals'
import { LoginWatch } from './login-watch'
import { governPopups, isHttps } from './popups'

/** What is special about the login of one marketplace. */
export interface LoginSite<Slot> {
  readonly market: MarketplaceType
  readonly form: AccountLoginForm
  /** Runs on the login page before the form is sent. */
  readonly prepare?: Script
  /** Tells from an address alone what the page shows. */
  readonly screen: (url: string) => LoginScreen
  /** The page on which the login begins. */
  firstPage(slot: Slot): string
  /**
   * Asks whether the login has finished, and keeps it if so. Returns undefined while a person still has something to do.
   * If it rejects, it is called again when the screen changes.
   */
  check(slot: Slot, login: OpenLogin): Promise<LoginStatus | undefined>
  /** The same after the window was closed: the login may have finished just before. */
  checkClosed(slot: Slot, storeId?: string): Promise<LoginStatus | undefined>
}

/** A login that is going on in a window. */
export interface OpenLogin {
  readonly page: WebPage
  /** Missing when an account is added without a store. */
  readonly storeId?: string
  /** Whether the window, or one of its popups, shows a second factor. */
  readonly onTwoFactor: () => boolean
  /** Call it when a second factor is needed. Shows a hidden login, for good. */
  readonly needPerson: () => void
}

interface AccountLoginWindowOptions<Slot> {
  clock: Clock
  dialogs: Shell['dialogs']
  site: LoginSite<Slot>
  slot: Slot
  /** The new window, hidden for an automatic login. */
  window: WebWindow
  storeId?: string
  /** Filled into the form. */
  credential?: CenterCredential
  auto: boolean
  /** Called when the window has closed, before `result` resolves. */
  ended: (status: LoginStatus, typed?: CapturedCredential) => void
}

/**
 * A window in which an account logs in on a marketplace's login form. It closes by itself when the marketplace confirms
 * the login. The person may also close it.
 */
export class AccountLoginWindow<Slot extends { readonly slotId: string; readonly label: string }> {
  /** Resolves with the result of the login. */
  readonly result: Promise<LoginStatus>
  #resolve: (status: LoginStatus) => void = () => {}
  readonly #popups: ReadonlySet<WebWindow>
  readonly #run: AutoLoginRun | undefined
  readonly #watch: LoginWatch
  readonly #autofill: AccountAutofill
  readonly #typed: CenterCredentialCapture
  #finished = false

  constructor(private readonly options: AccountLoginWindowOptions<Slot>) {
    const { clock, dialogs, site, window, storeId, auto } = options
    const { area } = marketplaces[site.market]
    const { page } = window
    this.result = new Promise((resolve) => {
      this.#resolve = resolve
    })
    // Identity checks open popups on the pages of other companies.
    this.#popups = governPopups(window, {
      dialogs,
      allows: isHttps,
      hidden: () => this.#run?.hidden === true,
    })
    this.#run = auto ? new AutoLoginRun({ clock, area, storeId, window, popups: this.#popups }) : undefined
    this.#typed = new CenterCredentialCapture([site.form])
    this.#typed.attach(page)
    this.#watch = new LoginWatch({
      clock,
      area,
      storeId,
      auto,
      window,
      screen: site.screen,
      check: () => this.#check(),
    })
    this.#autofill = new AccountAutofill({ ...options, ...site, page, run: this.#run })
    page.onNavigation(({ kind, mainFrame, url }) => {
      if (!mainFrame || (kind !== 'finish' && kind !== 'in-page')) return
      if (site.screen(url) === 'login') this.#autofill.fill()
      else this.#autofill.stop()
    })
    window.on('closed', () => void this.#closed())
    void this.#load()
  }

  /** Call it when this login is requested again. If a person asks, the window is shown. */
  join(auto: boolean) {
    if (!auto) this.#run?.reveal('사용자가 로그인 창을 열었습니다.')
    if (!this.#run?.hidden) bringToFront(this.options.window)
  }

  isOpen(): boolean {
    return !this.options.window.isDestroyed()
  }

  state(): LoginWindowState {
    const { slot, storeId } = this.options
    const twoFactor = this.#watch.onTwoFactor() || this.#run?.awaitingPerson === true
    return { slotId: slot.slotId, storeId, twoFactor }
  }

  async #load() {
    const { site, slot, window } = this.options
    const first = site.firstPage(slot)
    if (site.screen(first) === 'two-factor') this.#needPerson()
    else this.#run?.armFormTimeout()
    try {
      await window.page.load(first)
      this.#watch.start()
    } catch {
      // If the window was closed while it loaded, that has ended the login.
      if (!this.isOpen()) return
      const message = `${marketplaces[site.market].name} 로그인 창을 열지 못했습니다.`
      this.#finish({ state: 'error', message })
    }
  }

  readonly #needPerson = (
    reason = `${marketplaces[this.options.site.market].name} 2단계 인증이 필요합니다.`,
  ) => this.#run?.reveal(reason)

  async #check() {
    if (this.#finished || !this.isOpen()) return
    const { site, slot, storeId, window } = this.options
    const status = await site.check(slot, {
      page: window.page,
      storeId,
      onTwoFactor: () => this.#watch.onTwoFactor(),
      needPerson: this.#needPerson,
    })
    if (status !== undefined) this.#finish(status)
  }

  async #closed() {
    if (this.#finished) return
    this.#autofill.stop()
    const { site, slot, storeId } = this.options
    const status = await site.checkClosed(slot, storeId).catch(() => undefined)
    this.#finish(status ?? { state: 'logged-out', message: '로그인을 취소했습니다.' })
  }

  #finish(status: LoginStatus) {
    if (this.#finished) return
    this.#finished = true
    this.#watch.stop(status.state)
    this.#autofill.stop()
    if (status.state === 'logged-in') this.#run?.succeed()
    this.#run?.dispose()
    for (const window of [...this.#popups, this.options.window]) window.destroy()
    this.options.ended(status, this.#typed.latest())
    loginSignalChanged()
    this.#resolve({ ...status, sessionLabel: this.options.slot.label })
  }
}

/** The marketplace has confirmed a login, of the right account or of another one. */
export const isConfirmed = ({ state }: LoginStatus): boolean =>
  state === 'logged-in' || state === 'wrong-account'
