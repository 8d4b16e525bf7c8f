/** Waits for work that may never end once the signal is given; the work itself is left alone. */
export function unlessAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise<T>((resolve, reject) => {
    const stop = () => reject(signal.reason)
    signal.addEventListener('abort', stop, { once: true })
    if (signal.aborted) stop()
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', stop))
  })
}

/** A call during a run shares the run after it, which sees all that stood before the call. */
export function oneAtATime(task: () => Promise<void>): () => Promise<void> {
  let last = Promise.resolve()
  let next: Promise<void> | undefined
  return () => {
    if (next === undefined) {
      const run = () => {
        next = undefined
        return task()
      }
      next = last.then(run, run)
      last = next
    }
    return next
  }
}
