import { ownFetch } from './own-fetch'

/**
 * The number of the store that the session works for, which the order queries want. Loads the work page again: the
 * document that is open still has the number of the previous store.
 */
export async function merchantNo(): Promise<string> {
  const answer = await ownFetch('/o/v3/n/sale/delivery', { headers: { accept: 'text/html' } })
  if (!answer.ok) throw new Error(`판매관리 HTML HTTP ${answer.status}`)
  // For some stores the page contains its state as a string within a string, with escaped quotes.
  const [, found] = /merchantNo\\?"\s*:\s*\\?"(\d+)/.exec(await answer.text()) ?? []
  if (found === undefined) throw new Error('merchantNo를 찾지 못했습니다.')
  return found
}
