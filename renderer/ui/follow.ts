import type { IpcResult } from '../../shared/bridge-contract'
import { ask } from './bridge'

interface Followed<State> {
  listen: (listener: (state: State) => void) => () => void
  read: () => Promise<IpcResult<State>>
  /** `initial` marks the answer of the first question. */
  take: (state: State, initial: boolean) => void
  failed?: (message: string) => void
}

/**
 * Follows what the main process keeps: asks once and listens for changes. An answer that is older than a change is
 * dropped. Answers the function that ends it.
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
