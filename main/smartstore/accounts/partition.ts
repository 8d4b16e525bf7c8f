import type { BrowserSession, Cookie } from '../../../platform/shell'
import type { LoginScreen } from '../../../shared/market/login'
import { DAY, SECOND } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'
import { diag } from '../../diagnostics/diag'
import { addressOf, isWithin } from '../../market/center/page-address'
import {
  ACCOUNTS_HOST,
  CENTER_HOST,
  isNaverPage,
  NAVER_ID_HOST,
  NAVER_PARENT,
  SMARTSTORE_PARENT,
} from '../hosts'

/** How long a Naver login is kept. Naver's own cookies end with the browser. */
const LOGIN_LIFE_MS = 30 * DAY

/** What a login page shows, judged by its address only. */
export function naverLoginScreen(url: string): LoginScreen {
  const { hostname, pathname } = addressOf(url)
  if (!isNaverPage(url)) return 'login'
  if (hostname === CENTER_HOST) return 'app'
  if (hostname === ACCOUNTS_HOST && pathname.startsWith('/login')) return 'login'
  if (hostname === NAVER_ID_HOST && /^\/(nidlogin\.login|oauth2\.0\/authorize)/.test(pathname)) return 'login'
  return 'two-factor'
}

/** A new value of such a cookie may mean that a login has finished. */
export const isNaverAuthCookie = ({ name, domain }: Cookie): boolean =>
  (name === 'NID_AUT' || name === 'NID_SES') && isWithin(domain, NAVER_PARENT)

/** The browser session of an account slot. It keeps the Naver login across restarts. */
export class NaverPartition {
  /** Writes of cookies with a longer life that are still under way. */
  readonly #writes = new Set<Promise<void>>()
  readonly #stopKeeping: () => void

  constructor(
    readonly session: BrowserSession,
    private readonly clock: Pick<Clock, 'now'>,
  ) {
    this.#stopKeeping = session.cookies.onChanged(({ cookie, removed }) => {
      if (!removed && endsWithBrowser(cookie)) this.#keep(cookie)
    })
  }

  /** Saves the current login to disk. */
  async save() {
    await this.#written()
    await this.session.cookies.flush()
  }

  /** Deletes the login. Waits for pending cookie writes first, which would restore it. */
  async clear() {
    await this.#written()
    await this.session.clear()
  }

  /** Deletes the session with all its files. */
  async remove() {
    this.#stopKeeping()
    await this.clear()
  }

  /** Deletes the center's session, so that it begins a new one with the Naver login. */
  async endCenterSession() {
    const { cookies } = this.session
    const own = (await cookies.list({ name: 'NSI' })).filter(({ domain, hostOnly }) =>
      hostOnly ? domain === CENTER_HOST : domain === SMARTSTORE_PARENT,
    )
    await Promise.all(own.map((cookie) => cookies.set({ ...cookie, value: '', expires: 1 })))
  }

  #keep(cookie: Cookie) {
    const expires = Math.floor((this.clock.now() + LOGIN_LIFE_MS) / SECOND)
    const write = this.session.cookies
      .set({ ...cookie, expires })
      .catch(() =>
        diag.log({
          level: 'warn',
          area: 'smartstore',
          operation: 'login',
          code: 'COOKIE_SAVE_FAILED',
          message: '스마트스토어 세션 만료 저장 실패',
        }),
      )
      .finally(() => this.#writes.delete(write))
    this.#writes.add(write)
  }

  async #written() {
    // One write may have led to another.
    while (this.#writes.size > 0) await Promise.all(this.#writes)
  }
}

const endsWithBrowser = ({ domain, expires }: Cookie) =>
  expires === undefined && isWithin(domain, NAVER_PARENT) && !isWithin(domain, SMARTSTORE_PARENT)
