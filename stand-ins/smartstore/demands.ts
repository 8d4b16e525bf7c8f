import { type Call, type Incoming, Refusal, json } from '../server'
import { CENTER } from './hosts'
import type { Visitor } from './sessions'

export const badRequest = (message: string) => new Refusal(json({ code: 'BAD_REQUEST', message }, 400))

/** A page of the center sends this by itself; requests from outside its pages must name one. */
function fromCenterPage({ headers }: Pick<Incoming, 'headers'>) {
  const { referer = '' } = headers
  if (referer !== CENTER && !referer.startsWith(`${CENTER}/`))
    throw badRequest('잘못된 접근입니다. (referer)')
}

/** The caller must ask for this type by name: a page that forgets the header accepts anything. */
export function accepts({ headers }: Pick<Incoming, 'headers'>, type: string) {
  if (!headers.accept?.includes(type)) throw badRequest(`응답 형식을 확인해 주세요. (accept: ${type})`)
}

export function sends({ headers }: Pick<Incoming, 'headers'>, type = 'application/json') {
  if (!headers['content-type']?.startsWith(type)) {
    throw new Refusal(json({ code: 'UNSUPPORTED_MEDIA_TYPE', message: `content-type: ${type}` }, 415))
  }
}

/** Each of these fields must be there: with this value, or with any for `undefined`. */
export function holds(given: Record<string, unknown>, wanted: Record<string, unknown>) {
  for (const [name, value] of Object.entries(wanted)) {
    const fits = value === undefined ? given[name] !== undefined : given[name] === value
    if (!fits) throw badRequest(`${name} 값을 확인해 주세요.`)
  }
}

/** What the center's own pages ask for when they open, again and again. We need none of it. */
export const PAGE_DATA = '/o/v3/page-data/'

/**
 * The center's protection against programs: whoever sends more than `calls` requests in this time is refused. At first
 * only those are that send many at once; nobody who waits for each answer is that fast. A test that slows the
 * application down can set it to what that allows.
 */
export class Protection {
  limit = { calls: 20, withinMs: 10 }
  readonly #times = new Map<unknown, number[]>()

  readonly admit = (call: Call<Visitor, unknown>) => {
    const { method, path, time, session } = call
    const isDocument = method === 'GET' && !path.startsWith('/api/')
    if (isDocument) return
    fromCenterPage(call)
    if (!path.endsWith('/download')) accepts(call, 'application/json')
    const who = session?.center?.account ?? session?.account
    const { calls, withinMs } = this.limit
    const times = (this.#times.get(who) ?? []).filter((earlier) => earlier > time - withinMs)
    this.#times.set(who, [...times, time])
    if (times.length >= calls) throw new Refusal(json({ message: '요청이 너무 많습니다.' }, 429))
  }
}
