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

/** Written out at once, so that a late answer tells what held when the call was carried out. */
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

/** Thrown anywhere below a handler, it becomes the answer. */
export class Refusal extends Error {
  readonly answer: Answer

  constructor(answer: Answer) {
    super(`refused with ${answer.status}`)
    this.answer = answer
  }
}

export interface CookieOptions {
  /** A parent domain shares the cookie with all its hosts; without it only this host gets it. */
  domain?: string
  path?: string
  /** Without it the cookie ends with the browser. 0 removes it. */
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
