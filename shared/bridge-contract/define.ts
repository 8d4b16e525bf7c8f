import { isRecord } from '../base/checks'

/** The answer of every request of the page. */
export type IpcResult<Data = unknown> =
  { ok: true; data: Data } | { ok: false; error: { code: string; message: string } & Record<string, unknown> }

/** Tells whether a value that came from the page is what the call takes. */
export type ArgumentCheck<T> = (value: unknown) => value is T

// oxlint-disable-next-line typescript/no-explicit-any -- only `any` accepts every function
type Signature = (...args: any[]) => unknown

type ChecksOf<Args extends unknown[]> = { [Position in keyof Args]-?: ArgumentCheck<Args[Position]> }

/** One request of the page. `Work` names its arguments and what a successful answer holds. */
export interface Call<Work extends Signature = Signature> {
  kind: 'call'
  /** Set where it is not the namespace and the method joined by a colon. */
  channel?: string
  /** One check an argument; a raw call has none. */
  checks?: readonly ArgumentCheck<unknown>[]
  raw?: true
  /** Never set: carries the type. */
  work?: Work
}

/** Its work builds the result record itself, examines its own arguments, and is not run as a user action. */
export interface RawCall<Work extends Signature = Signature> extends Call<Work> {
  raw: true
}

/** One event that the main process sends to the page. */
export interface PageEvent<Payload = unknown> {
  kind: 'event'
  channel: string
  /** The bridge passes on only payloads that hold here. */
  only?: (payload: unknown) => boolean
  /** Never set: carries the type. */
  payload?: Payload
}

export function call<Work extends Signature>(
  checks: ChecksOf<Parameters<Work>>,
  channel?: string,
): Call<Work> {
  return { kind: 'call', checks: checks as readonly ArgumentCheck<unknown>[], channel }
}

export function rawCall<Work extends Signature>(channel?: string): RawCall<Work> {
  return { kind: 'call', raw: true, channel }
}

export function event<Payload = void>(
  channel: string,
  only?: (payload: unknown) => boolean,
): PageEvent<Payload> {
  return { kind: 'event', channel, only }
}

export const text: ArgumentCheck<string> = (value): value is string => typeof value === 'string'
export const number: ArgumentCheck<number> = (value): value is number => Number.isFinite(value)
export const flag: ArgumentCheck<boolean> = (value): value is boolean => typeof value === 'boolean'
export const anything: ArgumentCheck<unknown> = (_value): _value is unknown => true

/** A record whose fields the work examines itself. */
export const record: ArgumentCheck<Record<string, unknown>> = isRecord

export const listOf =
  <T>(check: ArgumentCheck<T>): ArgumentCheck<T[]> =>
  (value): value is T[] =>
    Array.isArray(value) && value.every(check)

/** Left out, or null where the page passes one on. */
export const optional =
  <T>(check: ArgumentCheck<T>): ArgumentCheck<T | undefined> =>
  (value): value is T | undefined =>
    value === undefined || check(value)
