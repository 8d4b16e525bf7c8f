import type { AccountLoginResult } from '../market/login'
import type { RegisteredStore } from '../market/registered-store'

/** A store that a Naver account can manage, as shown when adding stores. */
export interface NaverChannelView extends RegisteredStore {
  channelKey: string
  accountId: string
  name: string
  roleLabel?: string
  accountStatus?: string
}

export interface NaverAccountView {
  slotKey: string
  label: string
  state: 'logged-in' | 'error' | 'logged-out'
  channels: NaverChannelView[]
  message?: string
}

export interface NaverAccountLogin extends AccountLoginResult {
  channels: NaverChannelView[]
}
