import { type Call, type IpcResult, requestChannels, type Handlers } from '../../shared/bridge-contract'
import { shownFailure } from '../market/center/shown-failure'
import { publicCodeOf, reportStray } from '../base/errors'

interface RequestDeps {
  /** Runs work that a person asked for, so that it goes before automatic work. */
  asUser: <Result>(work: () => Promise<Result>) => Promise<Result>
  /** Development runs do not start when a request has no handler; an installed copy refuses that request only. */
  complete: boolean
}

// oxlint-disable-next-line typescript/no-explicit-any -- the checks of its call stand between it and the page
type Handler = (...args: any[]) => unknown

/** Answers the page's requests. No argument is trusted, and no failure of a handler goes unanswered. */
export function answerRequests(handlers: Handlers, { asUser, complete }: RequestDeps) {
  const named = new Map<string, Handler>(
    Object.entries(handlers).flatMap(([space, methods]) =>
      Object.entries<Handler>(methods).map(([name, handler]) => [`${space}.${name}`, handler]),
    ),
  )
  const channels = new Map<string, { call: Call; handler: Handler }>()
  const missing: string[] = []
  for (const { channel, space, name, call } of requestChannels) {
    const handler = named.get(`${space}.${name}`)
    if (handler === undefined) missing.push(channel)
    else channels.set(channel, { call, handler })
  }
  if (missing.length > 0) {
    const error = new Error(`No handler is registered for ${missing.join(', ')}`)
    if (complete) throw error
    reportStray(error)
  }

  return async (channel: string, sent: unknown[]): Promise<unknown> => {
    const registered = channels.get(channel)
    if (registered === undefined) return refused
    const { call, handler } = registered
    const args = checkedArguments(call, sent)
    if (args === undefined) return refused
    try {
      const work = async () => handler(...args)
      const returned = await (call.asUser === false ? work() : asUser(work))
      return call.ownResult ? returned : { ok: true, data: returned }
    } catch (error) {
      return failed(error)
    }
  }
}

const UNKNOWN_FAILURE = '요청을 처리하지 못했습니다.'

const refused: IpcResult = { ok: false, error: { code: 'INTERNAL', message: UNKNOWN_FAILURE } }

const failed = (error: unknown): IpcResult => ({
  ok: false,
  error: {
    code: publicCodeOf(error) ?? 'INTERNAL',
    message: error instanceof Error ? shownFailure(error) : UNKNOWN_FAILURE,
  },
})

/** Undefined when the page sent something else than the call takes. */
function checkedArguments({ checks }: Call, sent: unknown[]): unknown[] | undefined {
  if (sent.length > checks.length) return undefined
  const args: unknown[] = []
  for (const [position, check] of checks.entries()) {
    const value = sent[position]
    if (check(value)) args.push(value)
    // An argument that was left out before others travels as null.
    else if (value === null && check(undefined)) args.push(undefined)
    else return undefined
  }
  return args
}
