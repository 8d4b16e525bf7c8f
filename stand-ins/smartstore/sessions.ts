import { randomUUID } from 'node:crypto'
import { cookie } from '../server'
import type { Account, Channel } from './accounts'
import { NAVER_PARENT, SMARTSTORE_PARENT } from './hosts'

/** A browser session at work in the center. Every answer there depends on its current channel. */
export interface Work {
  account: Account
  /** Missing where the account has no store at all. */
  channel: Channel | undefined
}

/** Who sent a call, by the cookies it carried. */
export interface Visitor {
  /** Logged in at the commerce accounts host: enough to begin work in the center. */
  account: Account | undefined
  /** Logged in with the Naver ID. */
  naver: Account | undefined
  work: Work | undefined
}

const ACCOUNT_COOKIE = 'COMMERCE_SES'
const NAVER_COOKIE = 'NID_SES'
const WORK_COOKIE = 'NSI'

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

/** No cookie here has an expiry: a browser forgets them all when it ends, unless somebody keeps them. */
export class Sessions {
  readonly #accounts = new Map<string, Account>()
  readonly #naver = new Map<string, Account>()
  readonly #work = new Map<string, Work>()
  readonly #codes = new Map<string, Account>()

  visitor(cookies: Record<string, string>): Visitor {
    return {
      account: this.#accounts.get(cookies[ACCOUNT_COOKIE] ?? ''),
      naver: this.#naver.get(cookies[NAVER_COOKIE] ?? ''),
      work: this.#work.get(cookies[WORK_COOKIE] ?? ''),
    }
  }

  /** The center asks for a new login, also of a good account, while the browser holds a work cookie that has ended. */
  holdsEndedWork(cookies: Record<string, string>) {
    return cookies[WORK_COOKIE] !== undefined && !this.#work.has(cookies[WORK_COOKIE])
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

  beginWork(account: Account) {
    const work: Work = { account, channel: account.channels[0] }
    return { work, cookie: cookie(WORK_COOKIE, remember(this.#work, work), { domain: SMARTSTORE_PARENT }) }
  }

  /** Carries a login from one page to the next, once. */
  code(account: Account) {
    return remember(this.#codes, account)
  }

  redeem(code: string | undefined) {
    return take(this.#codes, code)
  }

  /** The browser stays logged in, but must begin its work in the center anew. */
  endWork(account: Account) {
    for (const [id, work] of this.#work) if (work.account === account) this.#work.delete(id)
  }

  logOut(account: Account) {
    this.endWork(account)
    for (const map of [this.#accounts, this.#naver]) {
      for (const [id, other] of map) if (other === account) map.delete(id)
    }
  }
}
