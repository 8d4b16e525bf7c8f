/**
 * Like `AbortSignal.any`. Node keeps every signal of that kind in memory while somebody listens to it, and with it the
 * whole application that was killed in the middle of its requests.
 */
export function anyOf(signals: Iterable<AbortSignal>): AbortSignal {
  const ending = new AbortController()
  for (const signal of signals) {
    if (signal.aborted) ending.abort(signal.reason)
    else
      signal.addEventListener('abort', () => ending.abort(signal.reason), {
        once: true,
        signal: ending.signal,
      })
  }
  return ending.signal
}
