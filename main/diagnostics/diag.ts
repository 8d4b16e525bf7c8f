import type { Automation, ContractMarket } from '../../shared/diagnostics/capability'
import type { DiagLogInput } from '../../shared/diagnostics/log-record'
import type { CenterRejection } from '../../shared/smartstore/center-rejection-record'
import type { Unsubscribe } from '../base/events'

/** What the rest of the application uses of the log. */
export interface DiagnosticsLog {
  log(input: DiagLogInput): unknown
  rejected(input: DiagLogInput, rejection: CenterRejection): unknown
  touch(area: string, operation: string, http?: DiagLogInput['http']): void
  isPaused(key: string): boolean
  blocked(market: ContractMarket, automation: Automation): boolean
  isTry(market: ContractMarket, automation: Automation): boolean
}

let configured: DiagnosticsLog | undefined

/**
 * Connects `diag` to the log of the application that runs in this process, or to none. Returns what disconnects it again
 * unless another one has taken its place.
 */
export function configureDiagnostics(log?: DiagnosticsLog): Unsubscribe {
  configured = log
  return () => {
    if (configured === log) configured = undefined
  }
}

/**
 * The log for all code. It never throws, and does nothing until `configureDiagnostics` was called.
 *
 *     diag.log({ level: 'warn', area: 'toss', operation: 'orders', code: 'READ_FAILED', message: '…', cls })
 */
export const diag = {
  log(input: DiagLogInput) {
    configured?.log(input)
  },
  /** Logs that the center refused something and that this was handled, with the evidence. */
  rejected(input: DiagLogInput, rejection: CenterRejection) {
    configured?.rejected(input, rejection)
  },
  /** Records a success of frequent work. Costs almost nothing. `http`: the request, where the operation has several. */
  touch(area: string, operation: string, http?: DiagLogInput['http']) {
    configured?.touch(area, operation, http)
  },
  /** Whether `area.operation` rests, because the service seems to have changed. */
  isPaused: (key: string) => configured?.isPaused(key) ?? false,
  /** Whether the automation needs a capability of this market that rests. */
  blocked: (market: ContractMarket, automation: Automation) =>
    configured?.blocked(market, automation) ?? false,
  /** Whether nobody knows yet if such a capability works again. Try it with one order first. */
  isTry: (market: ContractMarket, automation: Automation) => configured?.isTry(market, automation) ?? false,
}
