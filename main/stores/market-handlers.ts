import type { Handlers } from '../../shared/bridge-contract'
import type { MarketplaceType } from '../../shared/market/marketplace'
import type { RegisteredStore } from '../../shared/market/registered-store'
import type { NaverAccountLogin, NaverAccountView } from '../../shared/smartstore/accounts'
import type { SavedLogins } from '../market/login/credentials/credential-slots'
import type { SmartstoreSession } from '../smartstore/session'
import type { MarketLogin } from './market-login'
import type { Marketplaces } from './marketplaces'
import type { StoreList } from './store-list'

interface MarketHandlersDeps {
  list: Pick<StoreList, 'get' | 'knownStores' | 'listStoresWithAccounts' | 'storesForWork' | 'storeMarkets'>
  marketplaces: Marketplaces
  smartstore: Pick<SmartstoreSession, 'listAccountChannels' | 'loginNewAccount' | 'loginAccount'>
  credentialSlots: Record<MarketplaceType, SavedLogins>
  logins: Pick<MarketLogin, 'login' | 'logout' | 'getCredential' | 'saveCredential' | 'accountLoggedIn'>
  /** Shows the accounts whose stores have been read so far. */
  accountsChecked: (accounts: NaverAccountView[]) => void
}

/** Calls about marketplace logins. Those of `smartstore` that take a store id serve stores of every marketplace. */
export function marketHandlers({
  list,
  marketplaces,
  smartstore,
  credentialSlots,
  logins,
  accountsChecked,
}: MarketHandlersDeps): Pick<Handlers, 'smartstore' | 'toss' | 'st11'> {
  const marketplaceOf = (storeId: string) => marketplaces[list.storeMarkets(storeId)]
  /** A password must not go to another marketplace only because the list of stores hasn't been read yet. */
  const listed = async (storeId: string) => {
    if (list.get(storeId) === undefined) await list.listStoresWithAccounts()
  }
  const credentialSlot = async (storeId: string) => {
    await listed(storeId)
    return credentialSlots[list.storeMarkets(storeId)]
  }
  /** An account that was logged in to add a store may also serve stores that were added before. */
  const withItsStores = async <Account>(
    market: MarketplaceType,
    login: Promise<Account>,
    storesOf: (account: Account) => readonly RegisteredStore[],
  ) => {
    const account = await login
    const ours = storesOf(account).filter(({ registeredManagedBy }) => registeredManagedBy === 'app')
    logins.accountLoggedIn(
      market,
      ours.flatMap(({ registeredStoreId = [] }) => registeredStoreId),
    )
    return account
  }
  const withItsChannels = (login: Promise<NaverAccountLogin>) =>
    withItsStores('naver', login, ({ channels }) => channels)
  return {
    smartstore: {
      async listAccountChannels() {
        // The result marks the stores that the seller has added, so that list should be fresh. The logins are checked
        // here.
        await list.storesForWork().catch((error: unknown) => {
          if (list.knownStores().length === 0) throw error
        })
        return smartstore.listAccountChannels(accountsChecked)
      },
      loginNewAccount: () => withItsChannels(smartstore.loginNewAccount()),
      loginAccount: (slotKey) => withItsChannels(smartstore.loginAccount(slotKey)),
      status: (storeId, { manual } = {}) =>
        marketplaceOf(storeId).checkStatus(storeId, { manual: manual === true }),
      async login(storeId, title) {
        await listed(storeId)
        return logins.login(storeId, title)
      },
      logout: (storeId) => logins.logout(storeId),
      openInCenter: (storeId, productOrderNo, claim) =>
        marketplaceOf(storeId).openInCenter(storeId, { productOrderNo, claim }),
      getCredential: (storeId) => logins.getCredential(storeId),
      async saveCredential(storeId, username, password) {
        await listed(storeId)
        logins.saveCredential(storeId, { username, password })
      },
      async clearCredential(storeId) {
        ;(await credentialSlot(storeId)).clear(storeId)
      },
    },
    toss: {
      async loginNewAccount() {
        // The login compares the new account with the seller's stores, so that list must be fresh.
        await list.listStoresWithAccounts()
        return withItsStores('toss', marketplaces.toss.loginNewAccount(), ({ merchants }) => merchants)
      },
    },
    st11: {
      async loginNewAccount() {
        await list.listStoresWithAccounts()
        return withItsStores('st11', marketplaces.st11.loginNewAccount(), ({ seller }) => [seller])
      },
    },
  }
}
