const ASK_EVERY_MS = 15_000
/** Two minutes. Those of a sleep don't count, because nothing is asked in them. */
const MOST_UNANSWERED = 8

/** Calls `hangs` when the browser has answered no question for so long. Returns what stops the questions. */
export function watchForSilence(ask: () => Promise<unknown>, hangs: () => void): () => void {
  let unanswered = 0
  const timer = setInterval(() => {
    if (unanswered === MOST_UNANSWERED) {
      clearInterval(timer)
      hangs()
      return
    }
    unanswered++
    ask().then(
      () => (unanswered = 0),
      () => {},
    )
  }, ASK_EVERY_MS)
  timer.unref()
  return () => clearInterval(timer)
}
