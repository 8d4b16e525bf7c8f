import type { Automation, ContractMarket } from '../../shared/diagnostics/capability'
import type { DiagLogInput } from '../../shared/diagnostics/log-record'
import type { CenterRejection } from '../../shared/smartstore/center-rejection-record'

/** The log as the rest of the application uses it. */
export interface DiagnosticsLog {
  log(input: DiagLogInput): unknown
  rejected(input: DiagLogInput, rejection: CenterRejection): unknown
  touch(area: string, operation: string): void
  isPaused(key: string): boolean
  blocked(market: ContractMarket, automation: Automation): boolean
}

let configured: DiagnosticsLog | undefined

/** Points `diag` at the one log of this process; without an argument it is silent again. */
export function configureDiagnostics(log?: DiagnosticsLog) {
  configured = log
}

/**
 * Everybody logs through this. It never fails its caller, and does nothing until the log is configured.
 *
 *     diag.log({ level: 'warn', area: 'toss', operation: 'orders', code: 'READ_FAILED', message: '…', cls })
 */
export const diag = {
  log(input: DiagLogInput) {
    configured?.log(input)
  },
  /** A refusal by the center that was dealt with, and its evidence. */
  rejected(input: DiagLogInput, rejection: CenterRejection) {
    configured?.rejected(input, rejection)
  },
  /** A success of frequent work: costs next to nothing. */
  touch(area: string, operation: string) {
    configured?.touch(area, operation)
  },
  /** Whether `area.operation` waits for a person, because the other side has changed. */
  isPaused: (key: string) => configured?.isPaused(key) ?? false,
  /** Whether an automation needs something that is paused on this market. */
  blocked: (market: ContractMarket, automation: Automation) =>
    configured?.blocked(market, automation) ?? false,
}
