import { createHash } from 'node:crypto'
import { isRecord } from '../../shared/base/checks'
import { DAY } from '../../shared/base/time'
import { isPage } from './answer'
import { type ExchangeDeps, OwnerclanExchange, type OwnerclanCall } from './exchange'
import { LOGIN_MESSAGE, OcRequestError } from './request-error'

const TOKEN_LIFE_MS = 7 * DAY

interface SavedToken {
  token: string
  expiresAt: number
}

/** Where tokens outlive the process. */
export interface TokenStorage {
  /** Resolves when tokens can be loaded. */
  ready: Promise<void>
  load(): Record<string, unknown>
  save(tokens: Record<string, SavedToken>): void
}

/** The same for all stores that share an account. */
export const ownerclanAccountKey = (userName: string, password: string): string =>
  createHash('sha256')
    .update(JSON.stringify([userName, password]))
    .digest('hex')

/** Logs in to the supplier, keeps the tokens, and gets a new one when a token is refused. */
export class OwnerclanTokens {
  readonly #exchange: OwnerclanExchange
  readonly #tokens = new Map<string, SavedToken>()
  /** For another login when the token is refused. Never written anywhere. */
  readonly #accounts = new Map<string, { userName: string; password: string }>()
  readonly #accountOf = new Map<string, string>()
  readonly #logins = new Map<string, Promise<string>>()
  #loaded: Promise<void> | undefined

  constructor(private readonly deps: ExchangeDeps & { storage?: TokenStorage }) {
    this.#exchange = new OwnerclanExchange(deps)
  }

  /** Callers get a token once for each piece of work, and pass it to each operation. */
  async getToken(userName: string, password: string): Promise<string> {
    this.#loaded ??= this.#load()
    await this.#loaded
    const account = ownerclanAccountKey(userName, password)
    this.#accounts.set(account, { userName, password })
    const saved = this.#tokens.get(account)
    if (saved !== undefined && saved.expiresAt > this.deps.clock.now()) {
      this.#accountOf.set(saved.token, account)
      return saved.token
    }
    // Work that has the turn must not wait for another's login, which begins after it.
    const running = this.#exchange.hasTurn() ? undefined : this.#logins.get(account)
    if (running !== undefined) return running
    const login = this.#login(account, userName, password).finally(() => this.#logins.delete(account))
    this.#logins.set(account, login)
    return login
  }

  inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#exchange.inTurn(work)
  }

  /** Logs in even if there is a token, so that a changed password shows at once. */
  async verifyLogin(userName: string, password: string): Promise<void> {
    this.#loaded ??= this.#load()
    await this.#loaded
    const account = ownerclanAccountKey(userName, password)
    await this.#login(account, userName, password)
    this.#accounts.set(account, { userName, password })
  }

  /** Sends a call with the newest token of the account. A refused token is renewed once. */
  async send(token: string, call: OwnerclanCall): Promise<unknown> {
    const account = this.#accountOf.get(token)
    const used = (account === undefined ? undefined : this.#tokens.get(account)?.token) ?? token
    try {
      return await this.#exchange.send('api', { ...call, token: used })
    } catch (error) {
      if (!isRefusedToken(error)) throw error
      const login = account === undefined ? undefined : this.#accounts.get(account)
      if (account === undefined || login === undefined) {
        throw new OcRequestError(LOGIN_MESSAGE, { cls: 'auth', definitelyRejected: true, cause: error })
      }
      this.#drop(account, used)
      const renewed = await this.getToken(login.userName, login.password)
      try {
        return await this.#exchange.send('api', { ...call, token: renewed })
      } catch (second) {
        if (isRefusedToken(second)) this.#drop(account, renewed)
        throw second
      }
    }
  }

  /** All tokens that are in use, to keep them out of messages. */
  current(): string[] {
    return [...this.#tokens.values()].map(({ token }) => token)
  }

  async #login(account: string, username: string, password: string): Promise<string> {
    const answer = await this.#exchange.send('login', {
      body: { service: 'ownerclan', userType: 'seller', username, password },
    })
    const token = isRecord(answer) ? (answer.token ?? answer.accessToken) : answer
    if (typeof token !== 'string' || token.trim() === '' || isPage(token)) {
      // While the service is down, a server in front of it returns an HTML page.
      const cls = isPage(token) ? 'upstream' : 'auth'
      throw new OcRequestError(LOGIN_MESSAGE, { cls, definitelyRejected: true })
    }
    const clean = token.trim()
    this.#tokens.set(account, { token: clean, expiresAt: this.deps.clock.now() + TOKEN_LIFE_MS })
    this.#accountOf.set(clean, account)
    this.#save()
    return clean
  }

  /** Another call may have renewed the token meanwhile; that one stays. */
  #drop(account: string, refused: string) {
    if (this.#tokens.get(account)?.token !== refused) return
    this.#tokens.delete(account)
    this.#save()
  }

  async #load() {
    const { storage, clock } = this.deps
    if (storage === undefined) return
    await storage.ready
    const now = clock.now()
    for (const [account, saved] of Object.entries(storage.load())) {
      if (!isRecord(saved)) continue
      const { token, expiresAt } = saved
      if (typeof token !== 'string' || typeof expiresAt !== 'number') continue
      if (expiresAt > now && expiresAt <= now + TOKEN_LIFE_MS) this.#tokens.set(account, { token, expiresAt })
    }
  }

  #save() {
    const now = this.deps.clock.now()
    const valid = [...this.#tokens].filter(([, { expiresAt }]) => expiresAt > now)
    try {
      this.deps.storage?.save(Object.fromEntries(valid))
    } catch {
      // They stay in memory, and the next run logs in again.
    }
  }
}

const isRefusedToken = (error: unknown) => error instanceof OcRequestError && error.tokenError
