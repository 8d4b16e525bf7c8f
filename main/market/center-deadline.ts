import { DeadlineError, systemClock, withDeadline } from '../base/clock'
import { codeOf, CodedError } from '../base/errors'
import { classifyError } from '../diagnostics/classify'

export const CENTER_UNREACHABLE = '센터에 연결할 수 없습니다.'

/** The center, or the way to it, is gone. What the browser says of it is for developers. */
class CenterUnreachableError extends CodedError {
  constructor(cause: unknown) {
    super('CENTER_UNREACHABLE', CENTER_UNREACHABLE, { cls: classifyError(cause), cause })
  }
}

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
    return await withDeadline(systemClock, milliseconds, work, signal)
  } catch (error) {
    if (signal?.aborted && error === signal.reason) {
      throw new CodedError('STOPPED', '수집이 중지되었습니다.', { cause: error })
    }
    if (error instanceof DeadlineError) {
      throw new CodedError('TIMEOUT', message, { cls: 'upstream', cause: error })
    }
    if (codeOf(error)?.startsWith('PAGE_')) throw new CenterUnreachableError(error)
    throw error
  }
}
