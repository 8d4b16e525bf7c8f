import type { CenterRequestOptions } from './center-request'
import { fetchPastQueue } from './request-queue'

/** An answer, or why there is none. */
type ApiReply = { status: number; text: string; failure?: undefined } | { failure: string; timedOut: boolean }

/**
 * Sends a request to an API of the seller center, which may be on another host than the page. The main process has
 * already waited for its turn.
 */
export async function send(url: string, options: CenterRequestOptions, limitMs: number): Promise<ApiReply> {
  try {
    const signal = AbortSignal.timeout(limitMs)
    const answer = await fetchPastQueue(url, { ...options, credentials: 'include', signal })
    return { status: answer.status, text: await answer.text() }
  } catch (error) {
    const failure = error instanceof Error ? error.message : String(error)
    return { failure, timedOut: error instanceof Error && error.name === 'TimeoutError' }
  }
}
