import type { IpcResult, KovelaBridge } from '../../shared/bridge-contract'

declare global {
  /** The page's only connection to the main process. */
  const kovela: KovelaBridge
}

/** Turns a rejected call into a failed result, so that there is only one kind of failure to handle. */
export async function ask<Data>(answer: Promise<IpcResult<Data>>): Promise<IpcResult<Data>> {
  try {
    return await answer
  } catch {
    return { ok: false, error: { code: 'INTERNAL', message: '요청을 처리하지 못했습니다.' } }
  }
}

/** For code that shows the message of any error: a failed result is thrown as one. */
export async function dataOf<Data>(call: Promise<IpcResult<Data>>): Promise<Data> {
  const answer = await ask(call)
  if (!answer.ok) throw new Error(answer.error.message)
  return answer.data
}
