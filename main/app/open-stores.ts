import type { HttpClient } from '../base/http-client'
import { credentialSlotsOf } from '../market/login/credential-slots'
import { CenterCredentials } from '../market/login/center-credentials'
import { governor } from '../market/market-governor'
import { kakaoDedupeKey } from '../notices/kakao-dedupe-key'
import { verifyLogin } from '../ownerclan/login'
import { OwnerclanVerification } from '../ownerclan/verification'
import { NaverAddresses } from '../smartstore/center/addresses'
import { centerSessions } from '../smartstore/center/center-session'
import { openSmartstoreSession } from '../smartstore/session'
import type { AppContext } from './app-context'
import { emptyInquiries } from './not-built/collectors'
import { emptyMarketplace } from './not-built/marketplace'
import type { Account } from './open-account'
import { MarketLogin } from '../stores/market-login'
import type { Marketplaces } from '../stores/marketplaces'
import { openCenterAccess, openOrders } from './open-orders'
import { storeHandlers } from '../stores/store-handlers'
import { StoreList } from '../stores/store-list'
import { StoreSetup } from '../stores/store-setup'

export type Stores = ReturnType<typeof openStores>

/** The seller's stores: their logins, what is collected of them, and what the page may do with them. */
export function openStores(context: AppContext, http: HttpClient, account: Account) {
  const { shell, clock, dataFolder, file, diagnostics, emit, services, ends } = context
  const { api, credentials, settings } = account

  const credentialSlots = credentialSlotsOf(credentials)
  const centerCredentials = new CenterCredentials({
    clock,
    credentials,
    autoSave: () => settings.getSettings().centerCredentialAutoSave,
  })
  const smartstore = openSmartstoreSession({ dataFolder, clock, shell, credentials, centerCredentials })
  const marketplaces: Marketplaces = {
    naver: smartstore,
    toss: emptyMarketplace,
    st11: emptyMarketplace,
  }
  const list = new StoreList({ api, marketplaces, reconcileSessions: smartstore.reconcileSessions })

  const center = openCenterAccess({ shell, smartstore, diagnostics })
  const naverAddresses = new NaverAddresses({
    clock,
    withCenterSession: centerSessions(center.access),
    getSettings: settings.getSettings,
    setSettings: settings.setSettings,
  })
  const orders = openOrders({
    clock,
    smartstore,
    center,
    listStores: list.collectorStores,
    publish: (snapshot) => emit('orders', 'onUpdated', snapshot),
  })
  const inquiries = emptyInquiries((snapshot) => emit('inquiries', 'onUpdated', snapshot))

  const logins = new MarketLogin({
    clock,
    stores: list,
    marketplaces,
    credentialSlots,
    governor,
    settings: settings.getSettings,
    orders: {
      snapshot: orders.getOrdersSnapshot,
      refresh: orders.refreshStoreOrders,
      clear: (storeId) => orders.clearStoreOrders(storeId),
    },
    inquiries: {
      refresh: (storeId) => inquiries.refreshInquiries(storeId),
      clear: (storeId) => inquiries.clearStoreInquiries(storeId),
    },
    notice: (notices) => services.notificationInbox?.addLocalBatch(notices),
    kakao: (events) => services.kakao?.enqueue(events),
    kakaoDedupeKey,
    showAlerts: (cards) => emit('loginAlerts', 'onUpdated', cards),
  })
  ends.add(() => logins.stop())

  const ownerclan = {
    verification: new OwnerclanVerification({ file: file('ownerclan-verification.json'), clock }),
    verifyLogin: (userName: string, password: string) => verifyLogin(http, userName, password),
    registerPartner() {},
  }
  const setup = new StoreSetup({
    listStores: () => api.listStores(),
    settings: settings.getSettings,
    marketplaces,
    collectionOf: (storeId) => orders.getOrdersSnapshot().stores.find((store) => store.storeId === storeId),
    ownerclan,
    clock,
  })
  const handlers = storeHandlers({
    api,
    list,
    setup,
    settings,
    marketplaces,
    verifyLogin: ownerclan.verifyLogin,
    saveStashedCenterCredential: (...login) => centerCredentials.saveStashedCenterCredential(...login),
    refreshOrders: (storeId) => orders.refreshStoreOrders([storeId]),
    forgetCollected(storeId) {
      orders.clearStoreOrders(storeId, true)
      inquiries.clearStoreInquiries(storeId, true)
    },
    clock,
  })
  return {
    credentialSlots,
    smartstore,
    marketplaces,
    list,
    center,
    naverAddresses,
    orders,
    inquiries,
    logins,
    handlers,
  }
}
