import type { ClaimType } from '../orders/actions/action-results'
import { isClaimType } from '../orders/actions/claim-decision'
import { call, event, optional, record, text } from './define'
import type { LoginStatus } from '../market/login'
import type { NaverAccountLogin, NaverAccountView } from '../smartstore/accounts'
import type { St11AccountLogin } from '../st11/accounts'
import type { TossAccountLogin } from '../toss/accounts'

/** The password stays in the main process. */
export interface SavedCenterAccount {
  username: string
  /** Naver only. */
  method?: 'commerce' | 'naver'
}

/** Despite their name these calls serve the stores of every marketplace. */
export const smartstore = {
  listAccountChannels: call<() => NaverAccountView[]>([]),
  /** Those that have been checked so far, while `listAccountChannels` runs. */
  onAccountsChecked: event<NaverAccountView[]>('smartstore:accountsChecked'),
  loginNewAccount: call<() => NaverAccountLogin>([]),
  loginAccount: call<(slotKey: string) => NaverAccountLogin>([text]),
  status: call<(storeId: string, options?: Record<string, unknown>) => LoginStatus>([text, optional(record)]),
  login: call<(storeId: string, title?: string) => LoginStatus>([text, optional(text)]),
  logout: call<(storeId: string) => LoginStatus>([text]),
  /** Shows the seller center: its orders, or where such a claim on an order is decided. */
  openInCenter: call<(storeId: string, productOrderNo?: string, claim?: ClaimType) => void>([
    text,
    optional(text),
    optional(isClaimType),
  ]),
  getCredential: call<(storeId: string) => SavedCenterAccount | undefined>([text]),
  saveCredential: call<(storeId: string, username: string, password: string) => void>([text, text, text]),
  clearCredential: call<(storeId: string) => void>([text]),
}

export const toss = {
  loginNewAccount: call<() => TossAccountLogin>([]),
}

export const st11 = {
  loginNewAccount: call<() => St11AccountLogin>([]),
}
