import text from '../../../in-page/center-channel?text'
import type { WebPage } from '../../../platform/shell'
import type { CollectorStore } from '../../../shared/stores/store-record'
import { CodedError } from '../../base/errors'
import { pageScript } from '../../base/page-script'
import { centerCall } from './center-call'

const channel = pageScript<typeof import('../../../in-page/center-channel')>(text)

/**
 * Lets the page's session work for this store. Called at the start of each piece of work, under the slot's lock: whoever
 * had it before may have worked for another store of the account.
 */
export async function switchChannel(
  page: WebPage,
  { storeId, accountId }: Pick<CollectorStore, 'storeId' | 'accountId'>,
) {
  const refusal = await centerCall(page, storeId, channel.call('switchChannel', accountId), {
    limitMs: 45_000,
    tooLong: '채널 전환 시간 초과',
  })
  if (refusal !== undefined) throw new CodedError(refusal.code, refusal.message)
}
