import type { Shell } from '../../../platform/shell'
import { recordOf } from '../../../shared/base/checks'
import { SECOND } from '../../../shared/base/time'
import { CodedError, messageOf } from '../../base/errors'
import type { AnswerGuard } from '../../market/center/answer-guard'
import { blockTextOf, type RawAnswer, readAnswer } from '../../market/center/center-answer'
import { LoggedOutError, type MarketGovernor } from '../../market/traffic/market-governor'
import type { AccountSlot } from '../../market/market-session'
import { unwrapTossResponse } from '../envelope'
import { APIS, CENTER, FRONTEND_SERVICE } from '../hosts'
import { isLoggedOutAnswer, noConnection, serverSilent } from '../toss-error'
import { merchantIn, type TossAccount } from './toss-slots'

export interface AccountCheckDeps {
  governor: MarketGovernor
  guard: AnswerGuard
  shell: Pick<Shell, 'session'>
}

export interface AskOptions {
  /** A login window waits for the answer, so it is also asked for during a pause. */
  login?: boolean
}

const REQUEST = {
  method: 'GET',
  host: 'merchant',
  path: '/v3/shopping-merchant/my-info-result',
} as const

/**
 * Asks Toss who is logged in, with one request in the account's browser session and without a page. Rejects with a
 * `LoggedOutError` when nobody is.
 */
export async function askAccount(
  { governor, guard, shell }: AccountCheckDeps,
  slot: AccountSlot,
  { login = false }: AskOptions = {},
): Promise<TossAccount> {
  await governor.pace('toss', { ignoreCooldown: login })
  let answer: RawAnswer
  try {
    answer = await send(shell, slot)
  } finally {
    // The request left some time after its turn, because the session may have had to be opened first.
    governor.markSent('toss')
  }
  governor.observe('toss', answer.status, blockTextOf(answer))
  try {
    return accountIn(unwrapTossResponse(answer, guard.check(REQUEST, answer), `GET ${REQUEST.path}`))
  } catch (error) {
    throw isLoggedOutAnswer(error) ? new LoggedOutError('toss') : error
  }
}

async function send(shell: Pick<Shell, 'session'>, { partition }: AccountSlot): Promise<RawAnswer> {
  const headers = { accept: 'application/json', referer: CENTER, ...FRONTEND_SERVICE }
  const url = `${APIS[REQUEST.host]}${REQUEST.path}`
  try {
    const answer = await shell.session(partition).fetch(url, { headers, timeoutMs: 10 * SECOND })
    return readAnswer(answer.status, answer.text())
  } catch (cause) {
    const timedOut = cause instanceof Error && cause.name === 'TimeoutError'
    throw timedOut
      ? serverSilent('토스쇼핑 계정 확인 시간 초과', cause)
      : noConnection(messageOf(cause), cause)
  }
}

function accountIn(payload: unknown): TossAccount {
  const { merchantUser, merchantMappingInfo } = recordOf(payload)
  const { id } = recordOf(merchantUser)
  if (typeof id !== 'number' || !Array.isArray(merchantMappingInfo)) {
    throw new CodedError('ACCOUNT_ANSWER', '토스쇼핑 계정 응답 형식이 변경되었습니다.', { cls: 'drift' })
  }
  return { merchantUserId: id, merchants: merchantMappingInfo.flatMap((shop) => merchantIn(shop) ?? []) }
}
