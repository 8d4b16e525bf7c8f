import type {
  CenterCredential,
  NaverLoginMethod,
  SmartstoreCredential,
} from '../../../../shared/account/center-credential'
import type { AppSettings } from '../../../../shared/account/settings-record'
import { autoLoginEnabled } from '../../../../shared/stores/store-switches'
import type { MarketplaceType } from '../../../../shared/market/marketplace'
import type { CredentialStore } from '../../../account/credential-store'

/** The saved seller-center logins of one marketplace, by store. */
export interface SavedLogins {
  read(storeId: string): SmartstoreCredential | undefined
  /** `method` is for Naver only. */
  save(storeId: string, login: CenterCredential, method?: NaverLoginMethod): void
  clear(storeId: string): void
}

export const credentialSlotsOf = (store: CredentialStore): Record<MarketplaceType, SavedLogins> => ({
  naver: {
    read: (storeId) => store.getSmartstoreCredential(storeId),
    save: (storeId, { username, password }, method) =>
      store.saveSmartstoreCredential(storeId, username, password, method),
    clear: (storeId) => store.clearSmartstoreCredential(storeId),
  },
  toss: {
    read: (storeId) => store.getTossCredential(storeId),
    save: (storeId, { username, password }) => store.saveTossCredential(storeId, username, password),
    clear: (storeId) => store.clearTossCredential(storeId),
  },
  st11: {
    read: (storeId) => store.getSt11Credential(storeId),
    save: (storeId, { username, password }) => store.saveSt11Credential(storeId, username, password),
    clear: (storeId) => store.clearSt11Credential(storeId),
  },
})

/** Whether the store can be logged in without a person. For Naver the login form must be known too. */
export function autoLoginReady(
  slots: Record<MarketplaceType, SavedLogins>,
  settings: AppSettings,
  market: MarketplaceType,
  storeId: string,
): boolean {
  if (!autoLoginEnabled(settings, storeId)) return false
  const saved = slots[market].read(storeId)
  return saved !== undefined && (market !== 'naver' || saved.method !== undefined)
}
