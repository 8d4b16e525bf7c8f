/*
 * Keeps the accounts and the tokens that lead to them, and serves sign-in, sign-up, the profile,
 * the password and sign-out. Signing in or up opens a token; the client sends it back as a Bearer
 * header, `tokenOf` reads it, and `accountWith` finds the account for the site's `session`. Tokens
 * point to the account object itself, so a change made under one token is seen under the others.
 */
import { DAY } from '../../shared/base/time'
import { randomUUID } from 'node:crypto'
import { type Call, json, noContent } from '../server'
import { type Account, type BackendSite, accountOf, areTexts, newAccount, refusal } from './account'

/**
 * The life of a token, counted from its opening; using it does not extend it.
 */
const MONTH = 30 * DAY

/** The accounts, and the tokens that are valid. */
export class Sessions {
  readonly accounts: Account[] = []
  /**
   * One account can have several tokens at once, one for each sign-in.
   */
  readonly #tokens = new Map<string, { account: Account; endsAt: number }>()

  constructor(readonly now: () => number) {}

  open(account: Account): string {
    const token = randomUUID()
    this.#tokens.set(token, { account, endsAt: this.now() + MONTH })
    return token
  }

  accountWith(token: string | undefined): Account | undefined {
    const session = this.#tokens.get(token ?? '')
    // At the very moment of `endsAt` the token is already over. Its entry stays in the map until
    // `end` or `endAll` removes it.
    return session && session.endsAt > this.now() ? session.account : undefined
  }

  end(token: string | undefined) {
    this.#tokens.delete(token ?? '')
  }

  /** Ends the sessions of one account, or of all accounts; `except` is the token of one that stays. */
  endAll(account?: Account, except?: string) {
    for (const [token, session] of this.#tokens) {
      // Without `account` the session's own account is compared with itself, so every session
      // matches. Deleting from a Map during its iteration does not disturb the remaining entries.
      if (token !== except && (account ?? session.account) === session.account) this.#tokens.delete(token)
    }
  }
}

/**
 * Gives undefined without the header or with another scheme.
 */
export const tokenOf = ({ headers }: Pick<Call, 'headers'>) =>
  /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1]

interface SignUp {
  email: string
  password: string
  name: string
  phoneNumber: string
}

export function sessionRoutes(site: BackendSite, sessions: Sessions) {
  const withEmail = (email: string) => sessions.accounts.find(({ user }) => user.email === email)

  site.on<SignUp>('POST /user/sign-in', ({ body: { email, password } }) => {
    const account = withEmail(email)
    // For an unknown email the left side is undefined, so the password that was sent differs and
    // gets the same refusal as a wrong one.
    if (account?.password !== password) {
      throw refusal(401, 'SIGN_IN_FAILED', '이메일 또는 비밀번호가 맞지 않습니다.')
    }
    return json({ token: sessions.open(account), user: account.user })
  })

  site.on<SignUp>('POST /user/sign-up', ({ body: { password, ...user } }) => {
    if (!areTexts(password, user.email, user.name, user.phoneNumber)) {
      throw refusal(400, 'SIGN_UP_INVALID', '가입 정보를 확인하세요.')
    }
    if (withEmail(user.email)) throw refusal(409, 'EMAIL_TAKEN', '이미 가입된 이메일입니다.')
    const account = newAccount(user, password)
    sessions.accounts.push(account)
    return json({ token: sessions.open(account), user: account.user })
  })

  site.on('GET /user/me', (call) => json(accountOf(call).user))

  site.on<Partial<SignUp>>('PATCH /user/me', (call) => {
    const { user } = accountOf(call)
    // Fields left out keep their values. The email is not read here, so a call cannot change it.
    const { name = user.name, phoneNumber = user.phoneNumber } = call.body
    return json(Object.assign(user, { name, phoneNumber }))
  })

  site.on<{ currentPassword: string; newPassword: string }>('PUT /user/me/password', (call) => {
    const account = accountOf(call)
    if (call.body.currentPassword !== account.password) {
      throw refusal(400, 'PASSWORD_WRONG', '현재 비밀번호가 맞지 않습니다.')
    }
    if (!areTexts(call.body.newPassword)) throw refusal(400, 'PASSWORD_INVALID', '새 비밀번호를 입력하세요.')
    account.password = call.body.newPassword
    // The other computers have to sign in again.
    sessions.endAll(account, tokenOf(call))
    return noContent()
  })

  site.on('POST /user/sign-out', (call) => {
    accountOf(call)
    sessions.end(tokenOf(call))
    return noContent()
  })

  site.on('POST /user/visit', (call) => {
    accountOf(call)
    return noContent()
  })

  // The accounts stay, so the sellers can sign in again.
  site.event('end-sessions', { title: 'All sessions expire', run: () => sessions.endAll() })
}
