import type { SessionResponse } from '../../../platform/shell'
import type { Store } from '../../../shared/stores/store-record'
import type { NaverChannelView } from '../../../shared/smartstore/accounts'
import { SmartstoreError } from '../smartstore-error'
import { channelHash } from './naver-sessions'

/** A store that a Naver login can manage, reduced to the fields of the center's record that we use. */
export interface SmartstoreChannel {
  accountId: string
  /** The two values that `change-channel` needs. */
  roleNo?: string | number
  channelNo?: string | number
  channelName?: string
  name?: string
  storeName?: string
  roleLabel?: string
  roleName?: string
  roleGroupType?: string
  accountStatusType?: string
}

const ROLES = new Map([
  ['MASTER', '대표'],
  ['MANAGER', '매니저'],
  ['SUB_MANAGER', '부매니저'],
])

/** Returns the stores of the login. */
export const CHANNELS = '/api/login/channels'

export const isGood = ({ status }: SessionResponse) => status >= 200 && status < 300

/** Returns undefined when the response is no JSON. */
export function jsonOf(answer: SessionResponse): unknown {
  try {
    return answer.json()
  } catch {
    return undefined
  }
}

export function parseChannels(json: unknown): SmartstoreChannel[] {
  if (!Array.isArray(json) || !json.every(isChannel)) {
    throw new SmartstoreError('CHANNEL_RESPONSE', '채널 응답 형식 오류')
  }
  return json
}

const isChannel = (value: unknown): value is SmartstoreChannel =>
  typeof value === 'object' && value !== null && 'accountId' in value && typeof value.accountId === 'string'

/** The channel as the page shows it, with the store that it is already registered as. */
export function channelView(channel: SmartstoreChannel, registered?: Store): NaverChannelView {
  const { accountId, channelNo, roleGroupType = '', accountStatusType } = channel
  const channelKey = channelHash(accountId)
  return {
    channelKey,
    accountId,
    name: channel.channelName ?? channel.name ?? channel.storeName ?? `채널 ${channelNo ?? channelKey}`,
    roleLabel: channel.roleLabel ?? channel.roleName ?? ROLES.get(roleGroupType),
    accountStatus: accountStatusType === 'NORMAL' ? undefined : accountStatusType,
    registeredStoreId: registered?.storeId,
    registeredTitle: registered?.title,
    registeredManagedBy: registered?.managedBy,
  }
}
