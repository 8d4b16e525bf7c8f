import type { Site } from '../server'
import { CENTER } from './hosts'

export const INIT = '/api/login/init?needLoginInfoForAngular=true&stateName=home'

/** The headers of a request that a page of the center sends. */
export const likeAPage = {
  referer: `${CENTER}/o/v3/n/sale/delivery`,
  accept: 'application/json, text/plain, */*',
  'content-type': 'application/json',
}

/** For tests: calls the center like a browser with this login, without a server and a browser. */
export function testCaller(center: Site<any>, login: { name: string; value: string }) {
  // Other pages of Naver have set one of the same name.
  const cookies = ['NSI=of-another-page', `${login.name}=${login.value}`]
  return async (method: string, path: string, body: unknown = {}, headers = likeAPage): Promise<any> => {
    const url = new URL(path, CENTER)
    const { answer } = await center.handle({
      time: Date.now(),
      host: url.host,
      method,
      path: url.pathname,
      query: Object.fromEntries(url.searchParams),
      headers: { ...headers, cookie: cookies.join('; ') },
      cookies: Object.fromEntries(cookies.map((cookie) => cookie.split('='))),
      body,
      bytes: Buffer.from(JSON.stringify(body)),
    })
    const [begun] = /NSI=[^;]+/.exec(String(answer.headers['set-cookie'])) ?? []
    if (begun) cookies.push(begun)
    const isJson = String(answer.headers['content-type']).includes('json')
    return isJson ? JSON.parse(String(answer.body)) : answer.body
  }
}
