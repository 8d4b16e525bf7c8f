import { jsonIn } from './json'

/** Options that can be handed into a page as data. */
export interface CenterRequestOptions {
  method?: string
  headers?: Record<string, string>
  body?: string
}

/**
 * Exchanges JSON with the seller center as its own pages do. Undefined for an empty answer. A refusal is thrown with
 * its `status` and, as `response`, what the center said.
 */
export async function request(url: string, options: CenterRequestOptions = {}): Promise<unknown> {
  const headers = new Headers(options.headers)
  if (!headers.has('accept')) headers.set('accept', 'application/json, text/plain, */*')
  const answer = await fetch(new URL(url, location.origin), { ...options, headers })
  const text = await answer.text()
  if (!answer.ok) {
    const { status } = answer
    throw Object.assign(new Error(`HTTP ${status}`), { status, response: jsonIn(text) })
  }
  if (text === '') return undefined
  const value = jsonIn(text)
  if (value === undefined) throw new Error('JSON 응답 형식 오류')
  return value
}
