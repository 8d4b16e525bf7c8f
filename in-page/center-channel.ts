import {
  type ChannelChoice,
  type ChannelRefusal,
  chooseChannel,
  switchChannel,
} from '../shared/smartstore/channel-switch'
import { jsonIn } from '../shared/base/json'
import { ownFetch } from './own-fetch'

const send = async (path: string, request: RequestInit) => {
  const answer = await ownFetch(path, request)
  const text = answer.ok ? await answer.text() : ''
  // A page in place of an answer, such as that of a maintenance: the center has chosen no store.
  return { status: text.startsWith('<') ? 503 : answer.status, json: jsonIn(text) }
}

const dashboard = () => `${location.origin}/#/home/dashboard`

/** Lets this page's session work for the store of this account id. */
export const switchPage = (accountId: string): Promise<ChannelRefusal | undefined> =>
  switchChannel(send, accountId, dashboard())

/** The same for a store whose channel is known. Resolves to whether it works for the store now. */
export const choosePage = async (channel: ChannelChoice): Promise<boolean> =>
  (await chooseChannel(send, channel, dashboard())) === 200
