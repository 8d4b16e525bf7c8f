import { Listeners } from '../../listeners'
import type { Cookie, Unsubscribe } from '../../shell'
import { cookieIdentity, type JarCookie, toCookie } from './cookie-record'

interface CookieChange {
  cookie: Cookie
  removed: boolean
}

/**
 * The cookies of a session as last read. The browser reports no cookie changes, so each reading is compared with the
 * one before.
 */
export class CookieJar {
  #cookies = new Map<string, JarCookie>()
  readonly #onChanged = new Listeners<[CookieChange]>()

  /** Fills the jar with the cookies of an earlier run. Listeners are not called, because nothing changes. */
  restore(cookies: readonly JarCookie[]): void {
    this.#cookies = byIdentity(cookies)
  }

  /** All cookies that have not expired. */
  present(): JarCookie[] {
    const now = Date.now() / 1000
    return [...this.#cookies.values()].filter(({ expires }) => expires === undefined || expires > now)
  }

  /**
   * Takes the cookies that the browser holds now and returns the differences. A changed cookie is a removal and a new
   * one.
   */
  update(cookies: readonly JarCookie[]): CookieChange[] {
    const before = this.#cookies
    this.#cookies = byIdentity(cookies)
    return [
      ...missingIn(this.#cookies, before).map((cookie) => ({ cookie: toCookie(cookie), removed: true })),
      ...missingIn(before, this.#cookies).map((cookie) => ({ cookie: toCookie(cookie), removed: false })),
    ]
  }

  tell(changes: readonly CookieChange[]): void {
    for (const change of changes) this.#onChanged.call(change)
  }

  onChanged(listener: (change: CookieChange) => void): Unsubscribe {
    return this.#onChanged.add(listener)
  }
}

function byIdentity(cookies: readonly JarCookie[]): Map<string, JarCookie> {
  return new Map(cookies.map((cookie) => [cookieIdentity(cookie), cookie]))
}

/** Returns the cookies of `all` that are missing in `others` or differ there. */
function missingIn(others: Map<string, JarCookie>, all: Map<string, JarCookie>): JarCookie[] {
  return [...all]
    .filter(([identity, cookie]) => JSON.stringify(others.get(identity)) !== JSON.stringify(cookie))
    .map(([, cookie]) => cookie)
}

/** Whether nothing but expiry dates has changed. */
export function areMoves(changes: readonly CookieChange[]): boolean {
  const without = ({ cookie }: CookieChange) =>
    JSON.stringify({ ...cookie, expires: cookie.expires !== undefined })
  const [gone, come] = [true, false].map((removed) =>
    changes.filter((change) => change.removed === removed).map(without),
  )
  return JSON.stringify(gone?.toSorted()) === JSON.stringify(come?.toSorted())
}
