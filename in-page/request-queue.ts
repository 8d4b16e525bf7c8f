/* oxlint-disable no-underscore-dangle -- the names of page-globals.ts */
import { page } from './page-globals'

/** Block pages are short, so the text that identifies them is within this length. */
const BLOCK_TEXT = 20_000

/** Sends the page's requests one after another, with this gap in milliseconds. Call it again to change the gap. */
export function queueRequests(gap: number) {
  queue().gap = gap
  if (!page.__kovelaPacedFetch) {
    page.__kovelaDirectFetch = page.fetch.bind(globalThis)
    page.__kovelaPacedFetch = queued(page.__kovelaDirectFetch)
    page.fetch = page.__kovelaPacedFetch
  }
  const raw = page.__kovelaRawFetch
  if (raw && raw !== page.__kovelaPacedFetch && !page.__kovelaRawPaced) {
    page.__kovelaRawFetch = queued(raw)
    page.__kovelaRawPaced = true
  }
}

/**
 * For a request that has already waited for the marketplace's pace in the main process. The page's own requests still
 * keep the gap after it.
 */
export function fetchPastQueue(...request: Parameters<typeof fetch>) {
  queue().last = Math.max(queue().last, performance.now())
  return (page.__kovelaDirectFetch ?? page.fetch)(...request)
}

export function takeBlock() {
  const block = page.__kovelaBlocked
  delete page.__kovelaBlocked
  return block
}

export const pageText = () => document.documentElement?.outerHTML.slice(0, BLOCK_TEXT) ?? ''

const queue = () => (page.__kovelaPace ??= { gap: 0, last: Number.NEGATIVE_INFINITY })

const queued =
  (send: typeof fetch): typeof fetch =>
  async (input, options) => {
    const now = performance.now()
    // Reserve the time before waiting, so that requests made together go out in order.
    const turn = Math.max(now, queue().last + queue().gap)
    queue().last = turn
    await sleep(turn - now, options?.signal)
    const answer = await send(input, options)
    if (answer.status === 429 || answer.status === 403) {
      const text = answer.status === 403 ? await textOf(answer.clone()) : ''
      page.__kovelaBlocked = { status: answer.status, text }
    }
    return answer
  }

const textOf = (answer: Response) =>
  answer.text().then(
    (text) => text.slice(0, BLOCK_TEXT),
    () => '',
  )

/** Rejects when the signal is aborted, so that a request's own time limit also holds while it is in the queue. */
async function sleep(milliseconds: number, signal?: AbortSignal | null) {
  signal?.throwIfAborted()
  if (milliseconds <= 0) return
  await new Promise<void>((resolve, reject) => {
    const aborted = () => {
      clearTimeout(timer)
      reject(signal?.reason)
    }
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', aborted)
      resolve()
    }, milliseconds)
    signal?.addEventListener('abort', aborted, { once: true })
  })
}
