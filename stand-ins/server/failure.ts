import type { Answer } from './answer'
import type { LoggedCall } from './call'
import type { Route } from './route'

/**
 * How the next calls of a route fail. With `status`, `body` or `ending` the call is not carried out, unless `carriedOut`
 * is true. With the other fields it is, and its answer comes late or changed.
 */
export interface Failure {
  /** Number of calls that fail; by default all, until `clearFailures`. */
  times?: number
  /** Number of calls that succeed before. */
  skip?: number
  /** Only calls of this sender, compared with what the site's `who` returns. */
  who?: Record<string, string>
  /** Only calls that pass this test: those about one product. */
  when?(call: LoggedCall): boolean
  /** Delay of the answer; the call itself is carried out at once. */
  delayMs?: number
  status?: number
  /** Text is sent as it is, anything else as JSON. */
  body?: unknown
  contentType?: string
  headers?: Record<string, string>
  ending?: 'silence' | 'headers-then-silence' | 'dropped'
  carriedOut?: boolean
  /** What happens at the site right before the call arrives: its login ends, or a buyer cancels. */
  before?(call: LoggedCall): void
  /** Changes the body of the good answer: either modifies the JSON value that it gets, or returns another one. */
  change?(body: any, call: LoggedCall): unknown
}

export class Failures {
  #rules: { route: Route; failure: Failure; left: number; skip: number }[] = []

  /** Rules apply in the order in which they were added. Returns a function that removes this one. */
  add(route: Route, failure: Failure) {
    const rule = { route, failure, left: failure.times ?? Number.POSITIVE_INFINITY, skip: failure.skip ?? 0 }
    this.#rules.push(rule)
    return () => {
      this.#rules = this.#rules.filter((other) => other !== rule)
    }
  }

  clear() {
    this.#rules = []
  }

  next(call: LoggedCall): Failure | undefined {
    const rule = this.#rules.find(
      ({ route, failure, left }) =>
        left > 0 &&
        route.match(call) &&
        Object.entries(failure.who ?? {}).every(([name, value]) => call.who[name] === value) &&
        (failure.when?.(call) ?? true),
    )
    if (!rule) return undefined
    if (rule.skip > 0) {
      rule.skip -= 1
      return undefined
    }
    rule.left -= 1
    return rule.failure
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
