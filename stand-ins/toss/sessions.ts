import { randomUUID } from 'node:crypto'
import { type Incoming, cookie } from '../server'
import type { Account } from './accounts'
import { TOSS_PARENT } from './hosts'

const COOKIE = 'TOSS_SELLER'
const DAY_SECONDS = 86_400

/** The logins, by the value of their cookie. */
export class Sessions {
  readonly #accounts = new Map<string, Account>()

  readonly accountOf = ({ cookies }: Pick<Incoming, 'cookies'>): Account | undefined =>
    this.#accounts.get(cookies[COOKIE] ?? '')

  logIn(account: Account) {
    const id = randomUUID()
    this.#accounts.set(id, account)
    return this.#cookie(id)
  }

  /** Every answer to the center's own page makes the login last longer. */
  renewed({ cookies }: Pick<Incoming, 'cookies'>) {
    return this.#cookie(cookies[COOKIE] ?? '')
  }

  has(account: Account): boolean {
    return [...this.#accounts.values()].includes(account)
  }

  logOut(account: Account) {
    for (const [id, other] of this.#accounts) if (other === account) this.#accounts.delete(id)
  }

  #cookie(id: string) {
    return cookie(COOKIE, id, { domain: TOSS_PARENT, sameSite: 'Lax', maxAgeSeconds: 30 * DAY_SECONDS })
  }
}
