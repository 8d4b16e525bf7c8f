import type { IpcResult } from '../../shared/bridge-contract'
import { ask } from './bridge'

interface Followed<State> {
  listen: (listener: (state: State) => void) => () => void
  read: () => Promise<IpcResult<State>>
  /** `initial` is true for the answer to `read`. */
  take: (state: State, initial: boolean) => void
  failed?: (message: string) => void
}

/**
 * Reads a state from the main process once and listens for its changes. An answer that is older than a change is
 * dropped. Returns the function that stops it.
 */
export function follow<State>({ listen, read, take, failed }: Followed<State>): () => void {
  let outdated = false
  const leave = listen((state) => {
    outdated = true
    take(state, false)
  })
  const takeAnswer = async () => {
    const answer = await ask(read())
    if (outdated) return
    if (answer.ok) take(answer.data, true)
    else failed?.(answer.error.message)
  }
  void takeAnswer()
  return () => {
    outdated = true
    leave()
  }
}
