import { type Call, Refusal, json } from '../server'
import type { Account } from './accounts'
import { CENTER } from './hosts'

/** Every answer of the APIs comes in one of these two. */
export const success = (value: unknown) => json({ resultType: 'SUCCESS', success: value })
export const failure = (errorCode: string, reason: string, status = 200) =>
  json({ resultType: 'FAIL', error: { errorCode, reason } }, status)

export const refuse = (errorCode: string, reason: string, status = 400) =>
  new Refusal(failure(errorCode, reason, status))

/** What every call of an API must bring: the login, and the name of the web site that asks. */
export function callerOf({ session, headers }: Pick<Call<Account>, 'session' | 'headers'>): Account {
  if (headers['x-toss-frontend-service'] !== 'shopping-seller') {
    throw refuse('BAD_SERVICE', '허용되지 않은 서비스입니다.', 403)
  }
  if (headers.referer !== `${CENTER}/` && headers.origin !== CENTER) {
    throw refuse('BAD_ORIGIN', '허용되지 않은 요청입니다.', 403)
  }
  if (session === undefined) throw refuse('401', '로그인이 필요합니다.', 401)
  return session
}

/** The shop for which a call is made. Calls that mix up accounts are refused. */
export function shopOf(call: Pick<Call<Account>, 'session' | 'headers'>) {
  const account = callerOf(call)
  const { 'x-merchant-id': merchantId, 'x-merchant-user-id': userId } = call.headers
  const shop = account.shops.find((other) => String(other.merchantId) === merchantId)
  if (shop === undefined || userId !== String(account.userId)) {
    throw refuse('FORBIDDEN_MERCHANT', '이 상점에 대한 권한이 없습니다.', 403)
  }
  return shop
}
