import type { AccountLoginResult } from '../market/login'
import type { RegisteredStore } from '../market/registered-store'

/** One store that a Naver account can manage, as the add-store screen shows it. */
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
