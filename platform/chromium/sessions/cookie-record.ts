import type { Protocol } from 'puppeteer-core'
import type { Cookie } from '../../shell'

/** A cookie with every field that the browser needs to restore it exactly as it was. */
export type JarCookie = Protocol.Network.CookieParam & { domain: string; path: string }

/** Two cookies with the same identity replace each other. */
export function cookieIdentity(cookie: JarCookie): string {
  return JSON.stringify([cookie.name, cookie.domain, cookie.path, cookie.partitionKey])
}

export function toJarCookie(cookie: Protocol.Network.Cookie): JarCookie {
  return {
    name: cookie.name,
    value: cookie.value,
    domain: cookie.domain,
    path: cookie.path,
    secure: cookie.secure,
    httpOnly: cookie.httpOnly,
    sameSite: cookie.sameSite,
    expires: cookie.session ? undefined : cookie.expires,
    priority: cookie.priority,
    sourceScheme: cookie.sourceScheme,
    sourcePort: cookie.sourcePort,
    partitionKey: cookie.partitionKey,
  }
}

const sameSiteNames = { strict: 'Strict', lax: 'Lax', none: 'None' } as const
const sameSiteValues = { Strict: 'strict', Lax: 'lax', None: 'none' } as const

export function toCookie(cookie: JarCookie): Cookie {
  return {
    name: cookie.name,
    value: cookie.value,
    domain: cookie.domain.replace(/^\./, ''),
    hostOnly: !cookie.domain.startsWith('.'),
    path: cookie.path,
    secure: cookie.secure ?? false,
    httpOnly: cookie.httpOnly ?? false,
    sameSite: cookie.sameSite && sameSiteValues[cookie.sameSite],
    expires: cookie.expires,
  }
}

export function fromCookie(cookie: Cookie): JarCookie {
  const domain = cookie.domain.replace(/^\./, '')
  return {
    name: cookie.name,
    value: cookie.value,
    domain: cookie.hostOnly ? domain : `.${domain}`,
    path: cookie.path,
    secure: cookie.secure,
    httpOnly: cookie.httpOnly,
    sameSite: cookie.sameSite && sameSiteNames[cookie.sameSite],
    // The browser takes zero and below for "no expiry", and would keep a cookie that was to be removed.
    expires: cookie.expires === undefined ? undefined : Math.max(cookie.expires, 1),
  }
}

/** Whether a request to `url` would carry the cookie, and its name and domain match. */
export function matchesFilter(
  cookie: Cookie,
  filter: { url?: string; name?: string; domain?: string },
): boolean {
  if (filter.name !== undefined && cookie.name !== filter.name) return false
  if (filter.domain !== undefined && !isWithin(cookie.domain, filter.domain.replace(/^\./, ''))) return false
  if (filter.url === undefined) return true
  const { protocol, hostname, pathname } = new URL(filter.url)
  if (cookie.secure && protocol !== 'https:') return false
  if (cookie.hostOnly ? hostname !== cookie.domain : !isWithin(hostname, cookie.domain)) return false
  return pathname === cookie.path || pathname.startsWith(cookie.path.replace(/\/?$/, '/'))
}

function isWithin(host: string, domain: string): boolean {
  return host === domain || host.endsWith(`.${domain}`)
}

/** Checks a cookie that was read from a file. */
export function isJarCookie(saved: unknown): saved is JarCookie {
  if (typeof saved !== 'object' || saved === null) return false
  const fields = new Map<string, unknown>(Object.entries(saved))
  const expires = fields.get('expires')
  return (
    ['name', 'value', 'domain', 'path'].every((field) => typeof fields.get(field) === 'string') &&
    ['secure', 'httpOnly'].every((field) => typeof fields.get(field) === 'boolean') &&
    (expires === undefined || Number.isFinite(expires))
  )
}
