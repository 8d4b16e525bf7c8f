import type { Answer } from '../../stand-ins/server'
import type { Sent } from './network'

/** An answer as browsers read it. */
export interface Received extends Pick<Answer, 'status' | 'body'> {
  url: URL
  headers: Headers
}

const REDIRECTS = new Set([301, 302, 303, 307, 308])
const MOST = 20

/** Sends a request on to where its answers lead. Where `mayGo` says no, `redirectedTo` says what was not asked. */
export async function follow(
  first: URL,
  request: Sent,
  send: (url: URL, request: Sent) => Promise<Received>,
  mayGo: (target: URL) => boolean = () => true,
): Promise<Received & { redirectedTo?: URL }> {
  let url = first
  let sent = request
  for (let count = 0; count <= MOST; count++) {
    const answer = await send(url, sent)
    const location = REDIRECTS.has(answer.status) ? answer.headers.get('location') : null
    if (location === null) return answer
    const target = new URL(location, url)
    if (!mayGo(target)) return { ...answer, redirectedTo: target }
    const { method = 'GET' } = sent
    if (answer.status === 303 || (answer.status < 303 && method === 'POST')) {
      const { 'content-type': _, ...headers } = sent.headers ?? {}
      sent = { ...sent, method: 'GET', headers, body: undefined }
    }
    url = target
  }
  throw new Error('net::ERR_TOO_MANY_REDIRECTS')
}
