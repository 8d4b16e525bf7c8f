import { type Answer, Refusal, json } from './answer'
import type { Call, Incoming, LoggedCall } from './call'
import { type Failure, Failures, failedAnswer, replacesAnswer } from './failure'
import { type Route, parseRoute } from './route'

export interface SiteOptions<Session> {
  /** Finds the session to which the cookies or the token of a call belong. */
  session?(call: Incoming): Session | undefined
  /** Describes the sender of a call, such as its account, for the log and for failures that hit one sender only. */
  who?(call: Incoming & { session: Session | undefined }): Record<string, string | undefined>
  /** Throws a `Refusal` for a call that the site does not want, whatever its route. */
  admit?(call: Call<Session, unknown>): void
  /** Headers of every answer, failures included. */
  headers?: Record<string, string>
  /** Distinguishes calls with the same path; by default by the `operationName` of a JSON body. */
  operation?(call: Incoming): string | undefined
}

/** Something that happens at the site without the application, triggered by a person or a test. */
export interface SiteEvent {
  title: string
  fields?: readonly string[]
  /** The control page shows what it returns. */
  run(input: Record<string, string>): unknown
}

type Handler<Session, Body> = (call: Call<Session, Body>) => Answer | Promise<Answer>

interface Handled {
  call: LoggedCall
  answer: Answer
  delayMs: number
  ending: Failure['ending']
}

/** Keeps a demo that runs for days from filling the memory; no test sends as many calls. */
const LOG_LIMIT = 20_000

function operationName({ body }: Incoming) {
  if (typeof body !== 'object' || body === null || !('operationName' in body)) return undefined
  return typeof body.operationName === 'string' ? body.operationName : undefined
}

/** One host of an outside service. Hosts of the same service share their state as plain objects. */
export class Site<Session = undefined> {
  readonly host: string
  readonly events = new Map<string, SiteEvent>()
  readonly #options: SiteOptions<Session>
  readonly #routes: { route: Route; handler: Handler<Session, any> }[] = []
  readonly #failures = new Failures()
  #calls: LoggedCall[] = []
  #waiting: (() => boolean)[] = []

  /** `*.` in front of the host adds all its subdomains. */
  constructor(host: string, options: SiteOptions<Session> = {}) {
    this.host = host
    this.#options = options
  }

  /** The first route that matches a call handles it. */
  on<Body = Record<string, unknown>>(route: string, handler: Handler<Session, Body>) {
    if (this.#routes.some((other) => other.route.text === route)) {
      throw new Error(`${this.host} already has the route ${route}`)
    }
    this.#routes.push({ route: parseRoute(route), handler })
  }

  event(name: string, event: SiteEvent) {
    this.events.set(name, event)
  }

  /** Returns a function that ends this failure. */
  fail(route: string, failure: Failure) {
    return this.#failures.add(this.#known(route), failure)
  }

  clearFailures() {
    this.#failures.clear()
  }

  failures() {
    return this.#failures.list()
  }

  /** The calls that arrived, oldest first. */
  calls(route = '* /*'): LoggedCall[] {
    const wanted = this.#known(route)
    return this.#calls.filter((call) => wanted.match(call))
  }

  forgetCalls() {
    this.#calls = []
  }

  /** Resolves when this many calls of the route have arrived, with or without an answer. */
  async arrived(route: string, count = 1): Promise<LoggedCall[]> {
    await new Promise<void>((resolve) => {
      const enough = () => this.calls(route).length >= count
      if (enough()) resolve()
      else this.#waiting.push(() => enough() && (resolve(), true))
    })
    return this.calls(route)
  }

  /** Handles a call by the routes and the failures that are set. */
  async handle(incoming: Incoming): Promise<Handled> {
    const session = this.#options.session?.(incoming)
    const call: LoggedCall = {
      ...incoming,
      operation: (this.#options.operation ?? operationName)(incoming),
      who: this.#options.who?.({ ...incoming, session }) ?? {},
    }
    if (incoming.method === 'OPTIONS')
      return { call, answer: await this.#permission(call), delayMs: 0, ending: undefined }
    this.#calls.push(call)
    if (this.#calls.length > LOG_LIMIT) this.#calls.splice(0, LOG_LIMIT / 10)
    const failure = this.#failures.next(call) ?? {}
    failure.before?.(call)
    const carriesOut = failure.carriedOut ?? !replacesAnswer(failure)
    const good = carriesOut ? await this.#carryOut(call, this.#options.session?.(incoming)) : undefined
    this.#waiting = this.#waiting.filter((arrived) => !arrived())
    const answer = failedAnswer(good, failure, call)
    return {
      call,
      answer: { ...answer, headers: { ...this.#options.headers, ...answer.headers } },
      delayMs: failure.delayMs ?? 0,
      ending: failure.ending,
    }
  }

  /** A browser asks whether a page of another host may send its request. That is no call, and never fails. */
  async #permission(call: LoggedCall): Promise<Answer> {
    const answer = await this.#carryOut(call, undefined)
    return { ...answer, headers: { ...this.#options.headers, ...answer.headers } }
  }

  async #carryOut(call: LoggedCall, session: Session | undefined): Promise<Answer> {
    for (const { route, handler } of this.#routes) {
      const params = route.match(call)
      if (!params) continue
      try {
        this.#options.admit?.({ ...call, params, session })
        return await handler({ ...call, params, session })
      } catch (error) {
        if (error instanceof Refusal) return error.answer
        throw error
      }
    }
    return json({ message: `${this.host} has no route for ${call.method} ${call.path}` }, 404)
  }

  /** Throws for a route that the site does not have: a test that looks for its calls would pass for the wrong reason. */
  #known(text: string) {
    const route = parseRoute(text)
    const exists =
      text.includes('*') || this.#routes.some((other) => other.route.matchesPath(route.method, route.path))
    if (!exists) throw new Error(`${this.host} has no route ${text}`)
    return route
  }
}

/** The site that plays this host. */
export const siteOf = <Known extends Pick<Site<any>, 'host'>>(sites: readonly Known[], host: string) =>
  sites.find((site) => site.host === host) ??
  sites.find((site) => site.host.startsWith('*.') && host.endsWith(site.host.slice(1)))
