import type { Answer } from './answer'
import type { LoggedCall } from './call'
import type { Route } from './route'

/**
 * How the next calls of a route fail. Only `delayMs`, `headers`, `contentType` and `change` leave the call as it is:
 * it is carried out and its answer comes late or changed. With any other field nothing happens at the site unless
 * `carriedOut` says so.
 */
export interface Failure {
  /** This many calls; without it all, until `heal`. */
  times?: number
  /** Only calls of this sender, by what the site's `who` tells. */
  who?: Record<string, string>
  /** After the call was carried out. */
  delayMs?: number
  status?: number
  /** Text as it is, anything else as JSON. */
  body?: unknown
  contentType?: string
  headers?: Record<string, string>
  ending?: 'silence' | 'headers-then-silence' | 'dropped'
  carriedOut?: boolean
  /** Changes the good answer: breaks the JSON value it is given, or answers another one. */
  change?(body: any, call: LoggedCall): unknown
}

export class Failures {
  #rules: { route: Route; failure: Failure; left: number }[] = []

  /** Rules hold in the order they were added: two 429, then one 503. */
  add(route: Route, failure: Failure) {
    const rule = { route, failure, left: failure.times ?? Number.POSITIVE_INFINITY }
    this.#rules.push(rule)
    return () => {
      this.#rules = this.#rules.filter((other) => other !== rule)
    }
  }

  heal() {
    this.#rules = []
  }

  next(call: LoggedCall): Failure | undefined {
    const rule = this.#rules.find(
      ({ route, failure, left }) =>
        left > 0 &&
        route.match(call) &&
        Object.entries(failure.who ?? {}).every(([name, value]) => call.who[name] === value),
    )
    if (rule) rule.left -= 1
    return rule?.failure
  }

  list() {
    return this.#rules
      .filter(({ left }) => left > 0)
      .map(({ route, failure, left }) => ({
        route: route.text,
        ...failure,
        times: Number.isFinite(left) ? left : undefined,
      }))
  }
}

export const replacesAnswer = ({ status, body, ending }: Failure) =>
  status !== undefined || body !== undefined || ending !== undefined

function changed(good: Answer, failure: Failure, call: LoggedCall): Answer['body'] {
  if (!failure.change) return good.body
  const isJson = String(good.headers['content-type']).includes('json')
  const value: unknown = isJson ? JSON.parse(String(good.body)) : good.body
  const other = failure.change(value, call) ?? value
  return typeof other === 'string' && !isJson ? other : JSON.stringify(other)
}

/** The answer under this failure; `good` is missing when the call was not carried out. */
export function failedAnswer(good: Answer | undefined, failure: Failure, call: LoggedCall): Answer {
  const { status, body, contentType, headers } = failure
  const replaced = status !== undefined || body !== undefined
  const base: Answer =
    good && !replaced
      ? { ...good, body: changed(good, failure, call) }
      : {
          status: status ?? 200,
          headers:
            body === undefined
              ? {}
              : {
                  'content-type': typeof body === 'string' ? 'text/html; charset=utf-8' : 'application/json',
                },
          body: typeof body === 'string' ? body : (JSON.stringify(body) ?? ''),
        }
  return {
    ...base,
    headers: { ...base.headers, ...(contentType ? { 'content-type': contentType } : {}), ...headers },
  }
}
