import { randomUUID } from 'node:crypto'
import { type Incoming, cookie } from '../server'
import type { Account, Channel } from './accounts'
import { NAVER_PARENT, SMARTSTORE_PARENT } from './hosts'

/** A session at the center itself. What its calls return depends on the selected channel. */
export interface CenterSession {
  id: string
  account: Account
  /** Undefined for an account without a store. */
  channel: Channel | undefined
}

/** The logins to which the cookies of a call belong. */
export interface Visitor {
  /** Login at the commerce accounts host. With it the center begins a session without a password. */
  account: Account | undefined
  /** Login with the Naver ID. */
  naver: Account | undefined
  center: CenterSession | undefined
}

const ACCOUNT_COOKIE = 'COMMERCE_SES'
const NAVER_COOKIE = 'NID_SES'
/** Other pages of Naver set a cookie of this name too, for all of its hosts, so that calls come with several. */
const CENTER_COOKIE = 'NSI'

const centerCookies = ({ headers }: Pick<Incoming, 'headers'>) =>
  [...(headers.cookie ?? '').matchAll(/(?:^|; )NSI=([^;]*)/g)].map(([, value = '']) => value)

function remember<Value>(map: Map<string, Value>, value: Value) {
  const id = randomUUID()
  map.set(id, value)
  return id
}

function take<Value>(map: Map<string, Value>, id: string | undefined) {
  const value = map.get(id ?? '')
  map.delete(id ?? '')
  return value
}

/** No cookie has an expiry date: when the browser ends they are gone, unless the application has saved them. */
export class Sessions {
  readonly #accounts = new Map<string, Account>()
  readonly #naver = new Map<string, Account>()
  readonly #centerSessions = new Map<string, CenterSession>()
  readonly #endedSessions = new Set<string>()
  readonly #codes = new Map<string, Account>()

  readonly visitor = (call: Pick<Incoming, 'headers' | 'cookies'>): Visitor => {
    const [center] = centerCookies(call).flatMap((id) => this.#centerSessions.get(id) ?? [])
    return {
      account: this.#accounts.get(call.cookies[ACCOUNT_COOKIE] ?? ''),
      naver: this.#naver.get(call.cookies[NAVER_COOKIE] ?? ''),
      center,
    }
  }

  /** With the cookie of an ended session the center asks for a new login, even if the account is still logged in. */
  hasEndedCenterSession(call: Pick<Incoming, 'headers'>) {
    return centerCookies(call).some((id) => this.#endedSessions.has(id))
  }

  /** Takes the cookie of an ended session away. */
  endedCookie() {
    return cookie(CENTER_COOKIE, '', { domain: SMARTSTORE_PARENT, maxAgeSeconds: 0 })
  }

  logInAccount(account: Account) {
    return cookie(ACCOUNT_COOKIE, remember(this.#accounts, account), {
      domain: NAVER_PARENT,
      sameSite: 'Lax',
    })
  }

  logInNaver(account: Account) {
    const id = remember(this.#naver, account)
    return [
      cookie('NID_AUT', randomUUID(), { domain: NAVER_PARENT }),
      cookie(CENTER_COOKIE, randomUUID(), { domain: NAVER_PARENT }),
      cookie(NAVER_COOKIE, id, { domain: NAVER_PARENT }),
    ]
  }

  beginCenterSession(account: Account) {
    const center: CenterSession = { id: randomUUID(), account, channel: account.channels[0] }
    this.#centerSessions.set(center.id, center)
    return { center, cookie: cookie(CENTER_COOKIE, center.id, { domain: SMARTSTORE_PARENT }) }
  }

  /** A code with which the next page finds the account, once. */
  code(account: Account) {
    return remember(this.#codes, account)
  }

  redeem(code: string | undefined) {
    return take(this.#codes, code)
  }

  /** The account stays logged in; only its sessions at the center end. */
  endCenterSessions(account: Account) {
    for (const [id, center] of this.#centerSessions) {
      if (center.account !== account) continue
      this.#centerSessions.delete(id)
      this.#endedSessions.add(id)
    }
  }

  has(account: Account): boolean {
    return [...this.#accounts.values()].includes(account)
  }

  logOut(account: Account) {
    this.endCenterSessions(account)
    for (const map of [this.#accounts, this.#naver]) {
      for (const [id, other] of map) if (other === account) map.delete(id)
    }
  }
}
