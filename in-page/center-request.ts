import { jsonIn } from '../shared/base/json'
import { ownFetch } from './own-fetch'

/** Plain data only, because it comes from the main process. */
export interface CenterRequestOptions {
  method?: string
  headers?: Record<string, string>
  body?: string
}

/** The center's answer as it came, good or bad. */
export interface CenterAnswer {
  status: number
  ok: boolean
  text: string
}

/** Sends a request to the seller center as its own pages do. */
export async function exchange(url: string, options: CenterRequestOptions = {}): Promise<CenterAnswer> {
  const headers = new Headers(options.headers)
  if (!headers.has('accept')) headers.set('accept', 'application/json, text/plain, */*')
  const answer = await ownFetch(new URL(url, location.origin), { ...options, headers })
  return { status: answer.status, ok: answer.ok, text: await answer.text() }
}

/**
 * Exchanges JSON with the seller center. Returns undefined for an empty response. When the center refuses, it throws an
 * error with the `status` and, as `response`, what the center sent.
 */
export async function request(url: string, options: CenterRequestOptions = {}): Promise<unknown> {
  const { status, ok, text } = await exchange(url, options)
  if (!ok) {
    throw Object.assign(new Error(`HTTP ${status}`), { status, response: jsonIn(text) })
  }
  if (text === '') return undefined
  const value = jsonIn(text)
  if (value === undefined) throw new Error('JSON 응답 형식 오류')
  return value
}
