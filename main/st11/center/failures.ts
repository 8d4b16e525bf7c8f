import { codeOf } from '../../base/errors'
import { classifyError } from '../../diagnostics/classify'
import { hadNoTurn } from '../../market/center/center-slot-lock'
import { St11BlockError, St11RequestError } from '../session-response'

/* What a failed request means for what comes next. */

/** Whether the request may have been carried out all the same. */
export function isUnclear(error: unknown): boolean {
  const isSentBack = error instanceof St11RequestError && error.status >= 400 && error.status < 500
  const isHeldBack = error instanceof St11BlockError || codeOf(error) === 'MARKET_COOLDOWN'
  return !isSentBack && !isHeldBack && classifyError(error) !== 'auth'
}

/** They say nothing about the content: the account, too many requests, or an address that has changed. */
const OTHER_REFUSALS = [401, 403, 404, 405, 408, 410, 429]

/** Whether 11번가 has refused the content of the request. Sending it again does not help. */
export const isRefused = (error: unknown): boolean =>
  error instanceof St11RequestError &&
  error.status >= 400 &&
  error.status < 500 &&
  !OTHER_REFUSALS.includes(error.status)

/** Whether everything else would fail in the same way. Otherwise the fault is that of one product. */
export function stopsSt11Run(error: unknown): boolean {
  const isStatus =
    error instanceof St11RequestError && ([401, 403, 429].includes(error.status) || error.status >= 500)
  return (
    isStatus || hadNoTurn(error) || ['auth', 'upstream', 'network', 'drift'].includes(classifyError(error))
  )
}
