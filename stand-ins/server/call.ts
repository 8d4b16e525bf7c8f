import type { IncomingMessage } from 'node:http'

/** A request as it was received. */
export interface Incoming {
  /** Milliseconds since 1970. */
  time: number
  host: string
  method: string
  path: string
  query: Record<string, string>
  headers: Record<string, string>
  cookies: Record<string, string>
  /** A JSON value, the fields of a form, text or bytes, by content type; `{}` when nothing was sent. */
  body: unknown
  bytes: Buffer
}

/** A call as a handler gets it. */
export interface Call<Session = unknown, Body = Record<string, unknown>> extends Incoming {
  body: Body
  params: Record<string, string>
  session: Session | undefined
}

/** A call in the log. `who` is what the site knew of its sender at that time. */
export interface LoggedCall extends Incoming {
  body: any
  operation: string | undefined
  who: Record<string, string | undefined>
  /** Status of the answer; undefined while there is none. */
  status?: number
  /** How many other calls had no answer yet when it came. */
  others?: number
  /** When its answer had left, or its connection closed. */
  endedAt?: number
}

function parseBody(bytes: Buffer, contentType: string): unknown {
  if (bytes.length === 0) return {}
  if (contentType.includes('json')) {
    try {
      return JSON.parse(bytes.toString())
    } catch {
      return bytes.toString()
    }
  }
  if (contentType.includes('x-www-form-urlencoded')) {
    return Object.fromEntries(new URLSearchParams(bytes.toString()))
  }
  return contentType.startsWith('text/') ? bytes.toString() : bytes
}

const parseCookies = (header: string) =>
  Object.fromEntries(
    header
      .split('; ')
      .filter(Boolean)
      .map((pair) => {
        const end = pair.indexOf('=')
        return [pair.slice(0, end), pair.slice(end + 1)]
      }),
  )

interface Received {
  time: number
  url: URL
  method: string
  /** Lower-case names. */
  headers: Record<string, string>
  bytes: Buffer
}

/** Reads what a request carries. */
export const incomingCall = ({ url, headers, bytes, ...received }: Received): Incoming => ({
  ...received,
  host: url.hostname,
  path: url.pathname,
  query: Object.fromEntries(url.searchParams),
  headers,
  cookies: parseCookies(headers.cookie ?? ''),
  body: parseBody(bytes, headers['content-type'] ?? ''),
  bytes,
})

export async function readCall(request: IncomingMessage, host: string): Promise<Incoming> {
  const time = Date.now()
  const bytes = Buffer.concat(await request.toArray())
  const headers = Object.fromEntries(
    Object.entries(request.headers).map(([name, value]) => [name, String(value)]),
  )
  const url = new URL(`https://${host}${request.url}`)
  return incomingCall({ time, url, method: request.method ?? 'GET', headers, bytes })
}
