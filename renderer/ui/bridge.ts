import type { IpcResult, KovelaBridge } from '../../shared/bridge-contract'

declare global {
  /** The only way out of this page. */
  const kovela: KovelaBridge
}

/** For calls without a text of their own for "no answer": one that is rejected becomes a failed result. */
export async function ask<Data>(answer: Promise<IpcResult<Data>>): Promise<IpcResult<Data>> {
  try {
    return await answer
  } catch {
    return { ok: false, error: { code: 'INTERNAL', message: '요청을 처리하지 못했습니다.' } }
  }
}
