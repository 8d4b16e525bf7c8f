export interface Answer {
  status: number
  headers: Record<string, string | string[]>
  body: string | Uint8Array
}

const typed = (body: Answer['body'], contentType: string, status: number): Answer => ({
  status,
  headers: { 'content-type': contentType },
  body,
})

/** Turned into text at once, so that a delayed answer shows the state at the time of the call. */
export const json = (value: unknown, status = 200) =>
  typed(JSON.stringify(value) ?? '', 'application/json; charset=utf-8', status)

export const html = (body: string, status = 200) => typed(body, 'text/html; charset=utf-8', status)

export const text = (body: string, status = 200, contentType = 'text/plain; charset=utf-8') =>
  typed(body, contentType, status)

export const noContent = (status = 204): Answer => ({ status, headers: {}, body: '' })

export const redirect = (location: string, status = 302): Answer => ({
  status,
  headers: { location },
  body: '',
})

/** A handler, or a function that it calls, throws this to give an answer at once. */
export class Refusal extends Error {
  readonly answer: Answer

  constructor(answer: Answer) {
    super(`refused with ${answer.status}`)
    this.answer = answer
  }
}

interface CookieOptions {
  /** A parent domain, for a cookie that is sent to all its hosts; by default only this host gets it. */
  domain?: string
  path?: string
  /** 0 removes the cookie. By default it is gone when the browser ends. */
  maxAgeSeconds?: number
  httpOnly?: boolean
  sameSite?: 'Strict' | 'Lax' | 'None'
}

export function cookie(name: string, value: string, options: CookieOptions = {}) {
  const { domain, path = '/', maxAgeSeconds, httpOnly = true, sameSite } = options
  return [
    `${name}=${value}`,
    `Path=${path}`,
    'Secure',
    ...(domain === undefined ? [] : [`Domain=${domain}`]),
    ...(maxAgeSeconds === undefined ? [] : [`Max-Age=${maxAgeSeconds}`]),
    ...(httpOnly ? ['HttpOnly'] : []),
    ...(sameSite === undefined ? [] : [`SameSite=${sameSite}`]),
  ].join('; ')
}

export const withCookies = (answer: Answer, ...cookies: string[]): Answer => ({
  ...answer,
  headers: { ...answer.headers, 'set-cookie': cookies },
})
