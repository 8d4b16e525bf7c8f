import { DeadlineError, deadline as limit, systemClock } from '../base/clock'
import { CodedError } from '../base/errors'

/**
 * Gives work on a center page a limited time, and lets a stopped collection leave it at once. `message` tells the person
 * what took too long. Goes around the work itself, inside `governedLoad` and `governedScript`: waiting for the
 * marketplace's pace does not count.
 */
export async function deadline<Result>(
  work: () => Promise<Result>,
  milliseconds: number,
  message: string,
  signal?: AbortSignal,
): Promise<Result> {
  try {
    return await limit(systemClock, milliseconds, work, signal)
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
