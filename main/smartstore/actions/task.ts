import type { LineReason } from '../../../shared/orders/actions/action-results'
import { classifyHttpStatus } from '../../diagnostics/classify'
import type { BeforeSending } from '../../market/sending-lines'
import { LoggedOutError } from '../../market/traffic/market-cooldown'

/** What a task tells while it runs, so that it isn't lost when the time is up. */
export interface TaskProgress {
  /** The center does not do it for this line. */
  refuse: (line: LineReason) => void
  sending: BeforeSending
}

/** The center refuses all lines of a request; the message says why. */
export class RefusedError extends Error {
  constructor(
    message: string,
    /** It has not looked at the lines, and may take them later. */
    readonly again = false,
  ) {
    super(message)
  }
}

const unseen = new Map([
  [401, new LoggedOutError('smartstore').message],
  [429, '스마트스토어 요청이 많아 잠시 거절되었습니다. 잠시 후 다시 시도하세요.'],
])

/** Tells why the center has not even looked at a request that it refused with this status. Undefined when it may have. */
export const turnedAway = (status?: number): string | undefined => unseen.get(status ?? 0)

/** Whether a refusal with this status says nothing about the lines, and passes. */
export function passes(status: number): boolean {
  const cls = classifyHttpStatus(status)
  return cls === 'upstream' || cls === 'auth'
}
