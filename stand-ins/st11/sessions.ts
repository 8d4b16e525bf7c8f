import { randomUUID } from 'node:crypto'
import { type Call, cookie, html, type Incoming, json, Refusal } from '../server'
import type { Account } from './accounts'
import { inEucKr } from './euc-kr'
import { OFFICE, ST11_PARENT, TWO_FACTOR_PATH } from './hosts'

/** A login. Its cookie ends with the browser. */
export interface Visitor {
  account: Account
  /** The office wants a second factor before it shows any data. The login itself counts. */
  twoFactor: boolean
}

const COOKIE = 'TMALL_AUTH'

export class Sessions {
  readonly #visitors = new Map<string, Visitor>()

  readonly visitor = ({ cookies }: Pick<Incoming, 'cookies'>): Visitor | undefined =>
    this.#visitors.get(cookies[COOKIE] ?? '')

  /** Returns the name and value of the login's cookie. */
  begin(account: Account): { name: string; value: string } {
    const value = randomUUID()
    this.#visitors.set(value, { account, twoFactor: account.mode === 'two-factor' })
    return { name: COOKIE, value }
  }

  logIn(account: Account): string {
    const { name, value } = this.begin(account)
    return cookie(name, value, { domain: ST11_PARENT })
  }

  /** Whether somebody is logged in to this account, with a second factor if one was asked for. */
  has(loginId: string): boolean {
    return [...this.#visitors.values()].some(
      ({ account, twoFactor }) => account.loginId === loginId && !twoFactor,
    )
  }

  logOut(account: Account) {
    for (const [id, visitor] of this.#visitors) if (visitor.account === account) this.#visitors.delete(id)
  }

  /** From now on the office asks the logins of this account for a second factor. */
  demandTwoFactor(account: Account) {
    for (const visitor of this.#visitors.values()) if (visitor.account === account) visitor.twoFactor = true
  }
}

/** Returns the account that asks for data. Others get no data, but what the real office sends them. */
export function sellerOf({ session, host }: Pick<Call<Visitor, unknown>, 'session' | 'host'>): Account {
  if (session === undefined) {
    const refusal = host.startsWith('apis.')
      ? json({ message: '로그인 정보가 없습니다.' }, 400)
      : html('<p>접근 권한이 없습니다.</p>', 403)
    throw new Refusal(refusal)
  }
  if (session.twoFactor) {
    const address = `${OFFICE}${TWO_FACTOR_PATH}`
    throw new Refusal(
      inEucKr(
        `<script>alert('2단계 인증이 필요합니다.'); window.parent.location.href = '${address}'</script>`,
      ),
    )
  }
  return session.account
}
