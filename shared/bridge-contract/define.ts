import { isText, isListOf } from '../../shared/base/checks'
import { isRecord } from '../base/checks'

/** What every request of the page returns. */
export type IpcResult<Data = unknown> =
  { ok: true; data: Data } | { ok: false; error: { code: string; message: string } & Record<string, unknown> }

/** True for a value from the page that is valid as this argument. */
export type ArgumentCheck<T> = (value: unknown) => value is T

// oxlint-disable-next-line typescript/no-explicit-any -- only `any` accepts every function
type Signature = (...args: any[]) => unknown

type ChecksOf<Args extends unknown[]> = { [Position in keyof Args]-?: ArgumentCheck<Args[Position]> }

interface CallOptions {
  /** Only where it differs from the namespace and the method joined by a colon. */
  channel?: string
  /** The handler is not run as a user's action: its work sets its own priority in the marketplaces' lanes. */
  asUser?: false
  /** The handler returns the whole result record, because its errors have further fields. */
  ownResult?: true
}

/** One request of the page. `Work` gives the types of its arguments and of the data in a successful result. */
export interface Call<Work extends Signature = Signature> extends CallOptions {
  kind: 'call'
  /** One for each argument. */
  checks: readonly ArgumentCheck<unknown>[]
  /** Never set; it only carries the type. */
  work?: Work
}

/** One event that the main process sends to the page. */
export interface PageEvent<Payload = unknown> {
  kind: 'event'
  channel: string
  /** The page only gets payloads for which this returns true. */
  only?: (payload: unknown) => boolean
  /** Never set; it only carries the type. */
  payload?: Payload
}

export function call<Work extends Signature>(
  checks: ChecksOf<Parameters<Work>>,
  options: CallOptions & { ownResult: true },
): Call<Work> & { ownResult: true }
export function call<Work extends Signature>(
  checks: ChecksOf<Parameters<Work>>,
  options?: CallOptions,
): Call<Work>
export function call(checks: readonly ArgumentCheck<unknown>[], options?: CallOptions): Call {
  return { kind: 'call', checks, ...options }
}

/**
 * For calls that the automations use, too: they return whole results, and run at the priority of the work that they are
 * part of.
 */
export const own = { asUser: false, ownResult: true } as const

export function event<Payload = void>(
  channel: string,
  only?: (payload: unknown) => boolean,
): PageEvent<Payload> {
  return { kind: 'event', channel, only }
}

export const text: ArgumentCheck<string> = isText
export const number: ArgumentCheck<number> = (value): value is number => Number.isFinite(value)
export const flag: ArgumentCheck<boolean> = (value): value is boolean => typeof value === 'boolean'
export const anything: ArgumentCheck<unknown> = (_value): _value is unknown => true

/** Checks only that it is a record; its fields are checked by the handler. */
export const record: ArgumentCheck<Record<string, unknown>> = isRecord

export const listOf: <T>(check: ArgumentCheck<T>) => ArgumentCheck<T[]> = isListOf

/** The page may leave this argument out. */
export const optional =
  <T>(check: ArgumentCheck<T>): ArgumentCheck<T | undefined> =>
  (value): value is T | undefined =>
    value === undefined || check(value)
