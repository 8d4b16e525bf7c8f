import type { IpcResult } from '../../shared/bridge-contract'
import { retractToast } from '../ui/dialogs/toast'

/** Tells that a run has started, unless its record says by then that it failed: the two reach the page in any order. */
export function startNotice(text: string) {
  let failure: string | undefined
  return {
    text,
    async start(action: () => Promise<IpcResult>): Promise<IpcResult> {
      failure = undefined
      const answer = await action()
      return answer.ok && failure !== undefined
        ? { ok: false, error: { code: 'PRODUCT_RUN_FAILED', message: failure } }
        : answer
    },
    failed(message: string) {
      failure = message
      retractToast(text)
    },
  }
}
