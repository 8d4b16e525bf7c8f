import { type ChannelRefusal, switchChannel } from '../shared/smartstore/channel-switch'
import { jsonIn } from '../shared/base/json'
import { ownFetch } from './own-fetch'

/** Lets this page's session work for the store of this account id. */
export const switchPage = (accountId: string): Promise<ChannelRefusal | undefined> =>
  switchChannel(
    async (path, request) => {
      const answer = await ownFetch(path, request)
      return { status: answer.status, json: answer.ok ? jsonIn(await answer.text()) : undefined }
    },
    accountId,
    `${location.origin}/#/home/dashboard`,
  )
