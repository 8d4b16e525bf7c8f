import text from '../../../in-page/center-channel?text'
import type { ChannelChoice, ChannelRefusal } from '../../../shared/smartstore/channel-switch'
import { SMARTSTORE_WRONG_ACCOUNT_MESSAGE } from '../../../shared/smartstore/wrong-account'
import { assertNever } from '../../base/assert-never'
import { CodedError } from '../../base/errors'
import { pageScript } from '../../base/page-script'
import { classifyHttpStatus } from '../../diagnostics/classify'
import { centerSilent } from '../../market/center/shown-failure'
import type { CenterPage } from './center-page'

const channel = pageScript<typeof import('../../../in-page/center-channel')>(text)

/** The center's session does not work for the store; the message tells the seller why. */
export class ChannelError extends CodedError {}

const limits = { limitMs: 45_000, tooLong: '채널 전환 시간 초과' }

/**
 * Lets the page's session work for the page's store. `known`: its channel as the account's last check has read it. The
 * center is asked for its channels only if it refuses that one.
 */
export async function switchChannel(page: CenterPage, known?: ChannelChoice) {
  const { accountId } = page.store
  if (!accountId) throw new ChannelError('WRONG_ACCOUNT', '스토어에 네이버 계정 ID가 없습니다')
  if (known && (await page.centerCall(channel.call('choosePage', known), limits))) return
  const refusal = await page.centerCall(channel.call('switchPage', accountId), limits)
  if (refusal !== undefined) throw errorOf(refusal)
}

function errorOf({ reason, status }: ChannelRefusal): ChannelError {
  switch (reason) {
    case 'no-list': {
      const message = centerSilent('smartstore')
      return new ChannelError('CENTER_RESPONSE', message, { cls: classifyHttpStatus(status) })
    }
    case 'no-channel':
      return new ChannelError('WRONG_ACCOUNT', SMARTSTORE_WRONG_ACCOUNT_MESSAGE)
    case 'refused':
      return new ChannelError('CENTER_CHANNEL', centerSilent('smartstore'))
    default:
      return assertNever(reason)
  }
}
