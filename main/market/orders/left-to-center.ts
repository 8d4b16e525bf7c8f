import type { IpcResult } from '../../../shared/bridge-contract/define'
import { centerFailure } from '../center/center-deadline'
import { undoneFailure } from '../center/shown-failure'

/** For what only the center's own pages decide: shows one to the seller, and answers why. `failed` is the code when it can't. */
export async function leftToCenter(
  shown: Promise<void>,
  why: { code: string; message: string },
  failed = why.code,
): Promise<IpcResult> {
  try {
    await shown
    return { ok: false, error: why }
  } catch (error) {
    return { ok: false, error: { code: failed, message: undoneFailure(centerFailure(error), '주문') } }
  }
}
