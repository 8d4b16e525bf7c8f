import { MINUTE } from '../../shared/base/time'
import { kakaoDedupeKey } from '../notices/kakao-dedupe-key'
import type { OrderCollector } from '../orders/collector'
import { verifyLogin } from '../ownerclan/login'
import { OwnerclanVerification } from '../ownerclan/verification'
import type { SmartstoreSession } from '../smartstore/session'
import { marketHandlers } from '../stores/market-handlers'
import { MarketLogin } from '../stores/market-login'
import type { Marketplaces } from '../stores/marketplaces'
import { storeHandlers } from '../stores/store-handlers'
import { StoreList } from '../stores/store-list'
import { StoreSetup } from '../stores/store-setup'
import type { AppContext } from './app-context'
import { emptyMarketplace } from './not-built/marketplace'
import type { EmptyInquiries } from './not-built/inquiries'
import type { Account } from './open-account'
import type { Life } from './open-life'
import type { RoomHandlers } from './room-handlers'

export type Stores = ReturnType<typeof openStores>

interface StoresOptions {
  smartstore: SmartstoreSession
  orders: OrderCollector
  inquiries: EmptyInquiries
}

/** The seller's stores, what each of them still needs, and their marketplace logins. */
export function openStores(
  { clock, file, http, governor, emit, notices, kakaoEvents, ends }: AppContext,
  { api, settings, centerCredentials, credentialSlots }: Account,
  life: Life,
  { smartstore, orders, inquiries }: StoresOptions,
) {
  const marketplaces: Marketplaces = { naver: smartstore, toss: emptyMarketplace, st11: emptyMarketplace }
  const list = new StoreList({ api, marketplaces, reconcileSessions: smartstore.reconcileSessions })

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
      onCollected: orders.onCollected,
    },
    inquiries: {
      refresh: (storeId) => inquiries.refreshInquiries(storeId),
      clear: (storeId) => inquiries.clearStoreInquiries(storeId),
    },
    notice: (batch) => notices.emit(batch),
    kakao: (events) => kakaoEvents.emit(events),
    kakaoDedupeKey,
    showAlerts: (cards) => emit('loginAlerts', 'onUpdated', cards),
  })
  const { loginContinue, loginAlerts } = logins
  ends.add(() => logins.stop())
  life.add({
    awake: logins.checkAfterWake,
    stop() {
      logins.signedOut()
      list.signedOut()
    },
  })
  life.recurring({ name: 'login check', every: MINUTE, where: 'signed-in', run: logins.checkEveryMinute })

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
  return {
    list,
    checkLogins: () => loginContinue.check('startup'),
    handlers: {
      stores: storeHandlers({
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
      }),
      ...marketHandlers({ list, marketplaces, smartstore, credentialSlots, logins }),
      login: { stop: () => loginContinue.stop() },
      loginAlerts: { get: () => loginAlerts.snapshot() },
    } satisfies RoomHandlers,
  }
}
