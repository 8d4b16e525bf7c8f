import { isRecord } from '../../shared/base/checks'
import type { FailureClass } from '../../shared/base/failure-class'
import type { DiagLogInput } from '../../shared/diagnostics/log-record'
import { isOwnerclanCredentialError } from '../../shared/ownerclan/credential-error'
import { MINUTE } from '../../shared/base/time'
import { CodedError, codeOf } from '../base/errors'
import type { HttpAnswer, HttpClient } from '../base/http-client'
import { classifyError, classifyHttpStatus } from '../diagnostics/classify'
import { diag } from '../diagnostics/diag'

const AUTH_URL = 'https://auth.ownerclan.com/auth'
const TIMEOUT_MS = MINUTE

const LOGIN_MESSAGE =
  '오너클랜 로그인 실패 — 스토어 메뉴의 주문 관련 설정에서 오너클랜 아이디·비밀번호를 확인하세요.'

/**
 * A request to the supplier failed. `cls` tells whether the account is wrong (`auth`) or the service is unavailable.
 */
export class OcRequestError extends CodedError {
  constructor(message: string, options?: { cls?: FailureClass; cause?: unknown }) {
    super('OC_REQUEST', message, options)
  }
}

/** Logs in and returns the new token. Rejects with an `OcRequestError`. */
export async function verifyLogin(
  http: Pick<HttpClient, 'send'>,
  username: string,
  password: string,
): Promise<string> {
  const { status, text } = await ask(http, { service: 'ownerclan', userType: 'seller', username, password })
  if (status === 401) throw refused('401 UNAUTHENTICATED', 'auth', status)
  if (status < 200 || status > 299) throw refused(LOGIN_MESSAGE, classifyHttpStatus(status), status)
  // While the service is down, a server in front of it returns an HTML page.
  if (text.trimStart().startsWith('<')) throw refused(LOGIN_MESSAGE, 'upstream', status)
  const token = tokenIn(text)
  if (typeof token !== 'string' || token === '') throw refused(LOGIN_MESSAGE, 'auth', status)
  log({ code: 'SUCCESS', message: '오너클랜 요청 완료' }, status)
  return token
}

/**
 * Whether a failure means that the account is wrong. The message alone does not tell: it is the same when a login
 * found no connection.
 */
export function isAccountFailure(error: unknown): error is Error {
  if (!(error instanceof Error) || !isOwnerclanCredentialError(error.message)) return false
  const cls = error instanceof CodedError ? error.cls : undefined
  return cls === undefined || cls === 'auth' || cls === 'business'
}

async function ask(http: Pick<HttpClient, 'send'>, login: object): Promise<HttpAnswer> {
  try {
    return await http.send(AUTH_URL, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(login),
      timeoutMs: TIMEOUT_MS,
    })
  } catch (error) {
    const cls = classifyError(error)
    log({ code: 'NETWORK_FAILED', message: '오너클랜 요청 연결 실패', cls, errorCode: codeOf(error) })
    throw new OcRequestError(LOGIN_MESSAGE, { cls, cause: error })
  }
}

function refused(message: string, cls: FailureClass, status: number) {
  log({ code: 'HTTP_FAILED', message: '오너클랜 요청 실패', cls }, status)
  return new OcRequestError(message, { cls })
}

function log(entry: Pick<DiagLogInput, 'code' | 'message' | 'cls' | 'errorCode'>, status?: number) {
  const level = entry.code === 'SUCCESS' ? 'info' : 'warn'
  const http = { method: 'POST', path: '/auth', status }
  diag.log({ level, area: 'ownerclan', operation: 'login', http, ...entry })
}

/** The response is either the token alone, or a record that holds it. */
function tokenIn(text: string): unknown {
  try {
    const answer: unknown = JSON.parse(text)
    if (isRecord(answer)) return answer.token ?? answer.accessToken
    if (typeof answer === 'string') return answer
  } catch {
    // The token as plain text.
  }
  return text.trim()
}
