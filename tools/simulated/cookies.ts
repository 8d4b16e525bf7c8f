import type { Clock } from '../../main/base/clock'
import { Emitter } from '../../main/base/events'
import { matchesFilter } from '../../platform/chromium/sessions/cookie-record'
import type { Cookie, SessionCookies } from '../../platform/shell'

/** The cookies of one browser session. */
export class SimulatedCookies implements SessionCookies {
  readonly #known = new Map<string, Cookie>()
  readonly #changed = new Emitter<{ cookie: Cookie; removed: boolean }>()
  readonly onChanged = this.#changed.on

  /** `saved`: those of an earlier run. */
  constructor(
    private readonly clock: Pick<Clock, 'now'>,
    saved: readonly Cookie[] = [],
  ) {
    for (const cookie of saved) this.#known.set(identityOf(cookie), cookie)
  }

  async list(filter: Parameters<SessionCookies['list']>[0] = {}): Promise<Cookie[]> {
    return this.#present().filter((cookie) => matchesFilter(cookie, filter))
  }

  async set(cookie: Cookie) {
    this.#put(cookie)
  }

  async flush() {}

  /** What the session still has after the application has ended. */
  saved(): Cookie[] {
    return this.#present().filter(({ expires }) => expires !== undefined)
  }

  clear() {
    for (const [identity, cookie] of this.#known) {
      this.#known.delete(identity)
      this.#changed.emit({ cookie, removed: true })
    }
  }

  /** The header of a request to this address. */
  headerFor({ href }: URL): { cookie?: string } {
    const sent = this.#present().filter((cookie) => matchesFilter(cookie, { url: href }))
    if (sent.length === 0) return {}
    return { cookie: sent.map(({ name, value }) => `${name}=${value}`).join('; ') }
  }

  /** Takes a cookie as the stand-in of this host sets it. */
  take(text: string, host: string) {
    const [pair = '', ...attributes] = text.split(/; */)
    const end = pair.indexOf('=')
    const given = new Map(
      attributes.map((attribute) => {
        const [name = '', value = ''] = attribute.split('=')
        return [name.toLowerCase(), value]
      }),
    )
    const domain = given.get('domain')?.replace(/^\./, '')
    const maxAge = given.get('max-age')
    this.#put({
      name: pair.slice(0, end),
      value: pair.slice(end + 1),
      domain: domain ?? host,
      hostOnly: domain === undefined,
      path: given.get('path') ?? '/',
      secure: given.has('secure'),
      httpOnly: given.has('httponly'),
      ...(maxAge !== undefined && { expires: this.clock.now() / 1000 + Number(maxAge) }),
    })
  }

  #put(cookie: Cookie) {
    const identity = identityOf(cookie)
    const before = this.#known.get(identity)
    const isThere = this.#isPresent(cookie)
    if (isThere) this.#known.set(identity, cookie)
    else this.#known.delete(identity)
    if (isThere && JSON.stringify(before) === JSON.stringify(cookie)) return
    if (before) this.#changed.emit({ cookie: before, removed: true })
    if (isThere) this.#changed.emit({ cookie, removed: false })
  }

  #present() {
    return [...this.#known.values()].filter((cookie) => this.#isPresent(cookie))
  }

  #isPresent({ expires }: Cookie) {
    return expires === undefined || expires * 1000 > this.clock.now()
  }
}

const identityOf = ({ name, domain, hostOnly, path }: Cookie) =>
  JSON.stringify([name, domain, hostOnly, path])
