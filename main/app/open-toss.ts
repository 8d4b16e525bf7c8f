import type { ProductNumbersCache } from '../market/market-orders'
import { SoldHistories } from '../market/sold-history'
import { StoreOrders } from '../market/store-orders'
import type { OrderCollector } from '../orders/collector'
import { TossOrderCenter } from '../toss/actions/toss-order-center'
import { openTossCenter } from '../toss/center/toss-center'
import { TossOrders } from '../toss/collection/toss-orders'
import { TossInquiries } from '../toss/inquiries/toss-inquiries'
import { openTossSession } from '../toss/session'
import type { AppContext } from './app-context'
import type { Account } from './open-account'
import type { Life } from './open-life'

interface TossOptions {
  orders: () => OrderCollector
  productNumbers: ProductNumbersCache
}

/** The logins of Toss Shopping, and the way into its seller center for all work there. */
export function openToss(
  { shell, clock, dataFolder, file, governor, ends, loginSignals }: AppContext,
  { credentialSlots, centerCredentials }: Account,
  life: Life,
  { orders, productNumbers }: TossOptions,
) {
  const session = openTossSession({
    dataFolder,
    clock,
    governor,
    shell,
    saved: credentialSlots.toss,
    centerCredentials,
    loginSignalChanged: () => loginSignals.emit(),
  })
  const { accounts } = session
  const center = openTossCenter({ ...session, clock, governor, shell })
  ends.add(() => accounts.stop())
  for (const { lock } of Object.values(accounts.queues)) life.busyWhile(() => lock.isBusy())

  const source = new TossOrders({ clock })
  return {
    session,
    center,
    orders: new StoreOrders({
      clock,
      center: center.orders,
      source,
      sold: new SoldHistories({ clock, folder: file('toss-sold-history') }),
      productNumbers,
    }),
    inquiries: new TossInquiries({ clock, center: center.orders }),
    orderCenter: new TossOrderCenter({
      center: center.orders,
      session,
      orders: source,
      refresh: (storeId) => orders().refreshStoreOrders([storeId]),
    }),
  }
}
