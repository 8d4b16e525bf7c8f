import { recordOf } from '../../shared/base/checks'
import type { St11File } from '../../in-page/st11-request'
import { St11RequestError } from '../../main/st11/session-response'
import type { St11CallInit, St11Page } from '../../main/st11/center/st11-page'
import { hanaSt11 } from '../../stand-ins/seed'
import type { standInSt11 } from '../../stand-ins/st11'

/**
 * Asks the stand-in for 11번가 without a browser, as a page of the seller office would. For tests of what is asked and
 * what is made of the answers:
 *
 *     const st11 = standInSt11()
 *     const rows = await findSt11ByPrdNos(directPage(st11), [8400100001])
 */
export function directPage(
  st11: ReturnType<typeof standInSt11>,
  loginId = hanaSt11.loginId,
): Pick<St11Page, 'call' | 'assertOwnSeller'> {
  // The login happens once, and all calls of this page send its cookie, even after a test has
  // ended that session.
  const { name, value } = st11.logIn(loginId)

  async function call(address: string, init: St11CallInit = {}): Promise<any> {
    const { body, form, file, as } = init
    init.leaving?.()
    const url = new URL(address)
    const site = st11.sites.find(({ host }) => host === url.host)
    if (site === undefined) throw new Error(`no stand-in plays ${url.host}`)
    // Compares with undefined, so an empty string as body still makes the request a POST.
    const sent = body !== undefined || form !== undefined || file !== undefined
    const upload = file && (await formWith(file))
    const { answer, ending } = await site.handle({
      time: Date.now(),
      host: url.host,
      method: init.method ?? (sent ? 'POST' : 'GET'),
      path: url.pathname,
      query: Object.fromEntries(url.searchParams),
      headers: { ...init.headers, ...upload?.headers },
      cookies: { [name]: value },
      body: upload?.bytes ?? (form === undefined ? (body ?? {}) : fieldsOf(form)),
      bytes: Buffer.alloc(0),
    })
    const request = `${init.method ?? 'GET'} ${url.pathname}`
    // The exchange ended without a usable answer, so the error carries status 0 in place of an
    // HTTP status.
    if (ending !== undefined)
      throw new St11RequestError('11번가 연결 실패', { status: 0, request, cls: 'network' })
    const text = decoded(answer.body)
    // Redirects count as failures too: a 302 is not followed, and without a message in its body
    // the error reads 'HTTP 302'.
    if (answer.status >= 300) {
      const { message = `HTTP ${answer.status}` } = recordOf(parsed(text))
      throw new St11RequestError(String(message), { status: answer.status, request, cls: 'unknown' })
    }
    return as === 'text' ? text : parsed(text)
  }
  return { call, async assertOwnSeller() {} }
}

/** A form with this file, as a browser sends it. */
async function formWith({ field, name, type, base64 }: St11File) {
  const form = new FormData()
  form.set(field, new File([Buffer.from(base64, 'base64')], name, { type }))
  // The platform picks the boundary between the parts and names it in the content type, so headers
  // and bytes must come from this same Response.
  const sent = new Response(form)
  return { headers: Object.fromEntries(sent.headers), bytes: Buffer.from(await sent.arrayBuffer()) }
}

const fieldsOf = (form: NonNullable<St11CallInit['form']>) =>
  Object.fromEntries(Object.entries(form).map(([name, value]) => [name, String(value)]))

const decoded = (body: string | Uint8Array) =>
  typeof body === 'string' ? body : new TextDecoder('euc-kr').decode(body)

/**
 * Text that is not JSON, such as an HTML page, comes back unchanged instead of failing the call.
 */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
