import { type Clock, DeadlineError, withDeadline } from '../../base/clock'
import { codeOf, CodedError, messageOf } from '../../base/errors'
import { classifyError } from '../../diagnostics/classify'

export const CENTER_UNREACHABLE = '센터에 연결할 수 없습니다.'

/**
 * Turns the words of the browser and its sessions for what failed, which are for developers, into words for the seller.
 * All other errors stay as they are.
 */
export function centerFailure(error: unknown): unknown {
  if (error instanceof CodedError || /\p{Script=Hangul}/u.test(messageOf(error))) return error
  const timedOut =
    codeOf(error) === 'PAGE_TIMEOUT' || (error instanceof Error && error.name === 'TimeoutError')
  const cls = timedOut ? 'upstream' : classifyError(error)
  return new CodedError('CENTER_UNREACHABLE', CENTER_UNREACHABLE, { cls, cause: error })
}

/**
 * Gives work on a center page a limited time, and lets a stopped collection leave it at once. `message` tells the seller
 * what took too long. Inside `governedLoad` and `governedScript` it does not count the wait for the marketplace's pace.
 */
export async function deadline<Result>(
  clock: Clock,
  work: () => Promise<Result>,
  milliseconds: number,
  message: string,
  signal?: AbortSignal,
): Promise<Result> {
  try {
    return await withDeadline(clock, milliseconds, work, signal)
  } catch (error) {
    if (signal?.aborted && error === signal.reason) {
      throw new CodedError('STOPPED', '수집이 중지되었습니다.', { cause: error })
    }
    if (error instanceof DeadlineError) {
      throw new CodedError('TIMEOUT', message, { cls: 'upstream', cause: error })
    }
    throw error
  }
}
