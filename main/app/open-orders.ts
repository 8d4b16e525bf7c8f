import type { Shell } from '../../platform/shell'
import type { CollectorStore } from '../../shared/stores/store-record'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import type { Clock } from '../base/clock'
import { CenterSelfCheck } from '../diagnostics/center-self-check'
import type { Diagnostics } from '../diagnostics/logger'
import { governedScript } from '../market/governed-page'
import { noProductNumbers } from '../market/market-orders'
import { OrderCollector } from '../orders/collector'
import { noSupplier } from '../orders/supplier'
import { unreadMarket } from '../orders/unread-market'
import { CenterAccess } from '../smartstore/center/center-access'
import { configureOrderCollector } from '../smartstore/collection/collector-context'
import type { SmartstoreSession } from '../smartstore/session'
import { SmartstoreOrders } from '../smartstore/collection/store-collection'

interface CenterOptions {
  shell: Pick<Shell, 'openHiddenPage'>
  smartstore: SmartstoreSession
  diagnostics: Diagnostics
}

/** The way into the SmartStore seller center, for all work there. */
export function openCenterAccess({ shell, smartstore, diagnostics }: CenterOptions) {
  const { observeAssets, selfCheck } = new CenterSelfCheck({
    diagnostics,
    governed: (page, run) => governedScript('smartstore', page, run),
  })
  const access = new CenterAccess({
    session: smartstore,
    openPage(slot) {
      smartstore.ensurePartition(slot)
      return shell.openHiddenPage(slot.partition)
    },
    observeAssets,
  })
  return { access, selfCheck }
}

interface OrdersOptions {
  clock: Clock
  smartstore: SmartstoreSession
  center: ReturnType<typeof openCenterAccess>
  /** The seller's stores that the application runs, fresh from the backend. */
  listStores: () => Promise<readonly CollectorStore[]>
  publish: (snapshot: OrdersSnapshot) => void
}

/** Collects the orders of all marketplaces. */
export function openOrders({ clock, smartstore, center, listStores, publish }: OrdersOptions) {
  configureOrderCollector(listStores)
  const naver = new SmartstoreOrders({
    clock,
    session: smartstore,
    center: center.access,
    selfCheck: center.selfCheck,
    productNumbers: noProductNumbers,
  })
  const unread = unreadMarket(clock)
  const markets = { naver, toss: unread, st11: unread }
  return new OrderCollector({ clock, listStores, markets, supplier: noSupplier, publish })
}
