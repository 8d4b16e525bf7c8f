/* oxlint-disable no-underscore-dangle -- the names of page-globals.ts */
import { type Fetch, page } from './page-globals'

/** Block pages are short, so the text that identifies them is within this length. */
const BLOCK_TEXT = 20_000

/** After a 429. The main process leaves the marketplace alone at least as long, but can't stop the page. */
const REST_MS = 120_000

/**
 * Sends the page's requests one after another, with this gap in milliseconds. Call it again to change the gap. Ours go
 * first (see `own-fetch.ts`): a page of a seller center may send dozens when it opens, and our work has a time limit.
 */
export function queueRequests(gap: number) {
  queue().gap = gap
  sendNext()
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
export function fetchPastQueue(...request: Parameters<Fetch>) {
  queue().last = Math.max(queue().last, performance.now())
  return (page.__kovelaDirectFetch ?? page.fetch)(...request)
}

export function takeBlock() {
  const block = page.__kovelaBlocked
  delete page.__kovelaBlocked
  return block
}

export const pageText = () => document.documentElement?.outerHTML.slice(0, BLOCK_TEXT) ?? ''

const queue = () => (page.__kovelaPace ??= { gap: 0, last: Number.NEGATIVE_INFINITY, waiting: [] })

const queued =
  (send: Fetch): Fetch =>
  async (input, options) => {
    await turn(options)
    const answer = await send(input, options)
    if (answer.status === 429 || answer.status === 403) {
      if (answer.status === 429) queue().restsUntil = performance.now() + REST_MS
      const text = answer.status === 403 ? await textOf(answer.clone()) : ''
      // Most 403 are no blocks, and a 429 always is one.
      if (page.__kovelaBlocked?.status !== 429) page.__kovelaBlocked = { status: answer.status, text }
    }
    return answer
  }

const textOf = (answer: Response) =>
  answer.text().then(
    (text) => text.slice(0, BLOCK_TEXT),
    () => '',
  )

/**
 * Resolves when the request may go out. Rejects when its signal is aborted, so that a request's own time limit also
 * holds while it is in the queue.
 */
async function turn({ priority, signal }: RequestInit = {}) {
  signal?.throwIfAborted()
  await new Promise<void>((resolve, reject) => {
    const { waiting } = queue()
    const request = { first: priority === 'high', go: resolve }
    waiting.push(request)
    signal?.addEventListener('abort', () => {
      const place = waiting.indexOf(request)
      if (place !== -1) waiting.splice(place, 1)
      reject(signal.reason)
    })
    sendNext()
  })
}

/** Lets the next request out when its time has come, and otherwise looks again then. */
function sendNext() {
  const { waiting, last, gap, restsUntil = 0, timer } = queue()
  clearTimeout(timer)
  const next = waiting.find(({ first }) => first) ?? waiting[0]
  if (next === undefined) return
  const now = performance.now()
  const from = next.first ? last + gap : Math.max(last + gap, restsUntil)
  if (now < from) {
    queue().timer = setTimeout(sendNext, from - now)
    return
  }
  waiting.splice(waiting.indexOf(next), 1)
  queue().last = now
  next.go()
  sendNext()
}
