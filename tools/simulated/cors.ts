import type { Sent } from './network'
import type { Received } from './redirects'

/* What browsers let a page ask of other hosts, and read of their answers. */

const SIMPLE_METHODS = ['GET', 'HEAD', 'POST']
const SIMPLE_HEADERS = ['accept', 'accept-language', 'content-language']
const SIMPLE_TYPES = /^(application\/x-www-form-urlencoded|multipart\/form-data|text\/plain)/

const isSimple = ([name, value]: [string, string]) =>
  SIMPLE_HEADERS.includes(name) || (name === 'content-type' && SIMPLE_TYPES.test(value))

/** Asks the host whether a page of `origin` may send this request, unless any form could. */
export async function askPermission(
  origin: string,
  { method = 'GET', headers = {}, signal }: Sent,
  ask: (question: Sent) => Promise<Received>,
) {
  const special = Object.entries(headers)
    .filter((header) => !isSimple(header))
    .map(([name]) => name)
  if (SIMPLE_METHODS.includes(method) && special.length === 0) return
  const question = { origin, 'access-control-request-method': method }
  const { url, status, headers: permission } = await ask({ method: 'OPTIONS', headers: question, signal })
  const listed = (name: string) => (permission.get(name) ?? '').split(/ *, */)
  const methods = [...SIMPLE_METHODS, ...listed('access-control-allow-methods')]
  const names = listed('access-control-allow-headers')
  if (status >= 300 || !methods.includes(method) || !special.every((name) => names.includes(name))) {
    throw new Error(`${url.host} allows no ${method} with ${special.join(', ')} from ${origin}`)
  }
}

export function assertReadable(origin: string, { url, headers }: Received, withCookies: boolean) {
  const allowed = headers.get('access-control-allow-origin')
  const isAllowed = withCookies
    ? allowed === origin && headers.get('access-control-allow-credentials') === 'true'
    : allowed === origin || allowed === '*'
  if (!isAllowed) throw new Error(`${origin} may not read the answer of ${url.host}`)
}
