/** Waits for the work until the signal is aborted. The work itself is not stopped. */
export function unlessAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise<T>((resolve, reject) => {
    const stop = () => reject(signal.reason)
    signal.addEventListener('abort', stop, { once: true })
    if (signal.aborted) stop()
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', stop))
  })
}

/**
 * Runs the task once at a time. Calls during a run share one further run, which sees everything that happened before
 * them.
 */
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
