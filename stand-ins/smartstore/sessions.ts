import { randomUUID } from 'node:crypto'
import { cookie } from '../server'
import type { Account, Channel } from './accounts'
import { NAVER_PARENT, SMARTSTORE_PARENT } from './hosts'

/** A session at the center itself. What its calls return depends on the selected channel. */
export interface CenterSession {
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
const CENTER_COOKIE = 'NSI'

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
  readonly #codes = new Map<string, Account>()

  visitor(cookies: Record<string, string>): Visitor {
    return {
      account: this.#accounts.get(cookies[ACCOUNT_COOKIE] ?? ''),
      naver: this.#naver.get(cookies[NAVER_COOKIE] ?? ''),
      center: this.#centerSessions.get(cookies[CENTER_COOKIE] ?? ''),
    }
  }

  /** With the cookie of an ended session the center asks for a new login, even if the account is still logged in. */
  hasEndedCenterSession(cookies: Record<string, string>) {
    return cookies[CENTER_COOKIE] !== undefined && !this.#centerSessions.has(cookies[CENTER_COOKIE])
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
      cookie(NAVER_COOKIE, id, { domain: NAVER_PARENT }),
    ]
  }

  beginCenterSession(account: Account) {
    const center: CenterSession = { account, channel: account.channels[0] }
    return {
      center,
      cookie: cookie(CENTER_COOKIE, remember(this.#centerSessions, center), { domain: SMARTSTORE_PARENT }),
    }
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
    for (const [id, center] of this.#centerSessions)
      if (center.account === account) this.#centerSessions.delete(id)
  }

  logOut(account: Account) {
    this.endCenterSessions(account)
    for (const map of [this.#accounts, this.#naver]) {
      for (const [id, other] of map) if (other === account) map.delete(id)
    }
  }
}
