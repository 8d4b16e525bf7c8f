import { SMARTSTORE_WRONG_ACCOUNT_MESSAGE } from '../shared/smartstore/wrong-account'
import { request } from './center-request'

/** Why this session does not work for the store now. `message` is for the seller. */
export interface ChannelRefusal {
  code: 'WRONG_ACCOUNT' | 'CENTER_RESPONSE' | 'CENTER_CHANNEL'
  message: string
}

const json = { accept: 'application/json', 'content-type': 'application/json' }

/**
 * Lets this browser session work for the store of this account id, until somebody chooses another one. Everything that
 * the center answers afterwards is about that store, so nothing may follow a refusal.
 */
export async function switchChannel(accountId: string | undefined): Promise<ChannelRefusal | undefined> {
  if (!accountId) return { code: 'WRONG_ACCOUNT', message: '스토어에 네이버 계정 ID 가 없습니다' }
  const channels = await request('/api/login/channels', { headers: { accept: json.accept } })
  if (!Array.isArray(channels)) return { code: 'CENTER_RESPONSE', message: '채널 응답 형식 오류' }
  const channel = channels.find((other) => other?.accountId === accountId)
  if (channel === undefined) return { code: 'WRONG_ACCOUNT', message: SMARTSTORE_WRONG_ACCOUNT_MESSAGE }
  const choice = new URLSearchParams({
    roleNo: String(channel.roleNo),
    channelNo: String(channel.channelNo),
    url: `${location.origin}/#/home/dashboard`,
  })
  const { status } = await fetch(`/api/login/change-channel?${choice}`, {
    method: 'POST',
    headers: json,
    body: '{}',
  })
  return status === 200 ? undefined : { code: 'CENTER_CHANNEL', message: `채널 전환 HTTP ${status}` }
}
