import { classifyError } from '../../diagnostics/classify'
import { hadNoTurn } from '../../market/center/center-slot-lock'
import { St11RequestError } from '../session-response'

/* What a failed request means for what comes next. */

/** Whether everything else would fail in the same way. Otherwise the fault is that of one product. */
export function stopsSt11Run(error: unknown): boolean {
  const isStatus =
    error instanceof St11RequestError && ([401, 403, 429].includes(error.status) || error.status >= 500)
  return (
    isStatus || hadNoTurn(error) || ['auth', 'upstream', 'network', 'drift'].includes(classifyError(error))
  )
}
