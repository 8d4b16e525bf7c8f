import { noProductNumbers } from '../market/market-orders'
import { SoldHistories } from '../market/sold-history'
import { StoreOrders } from '../market/store-orders'
import { St11OrderCenter } from '../st11/actions/st11-order-center'
import { St11Addresses } from '../st11/center/addresses'
import { openSt11Center } from '../st11/center/st11-center'
import { OrderRefs } from '../st11/collection/order-refs'
import { St11Orders } from '../st11/collection/st11-orders'
import { openSt11Session } from '../st11/session'
import type { AppContext } from './app-context'
import type { Account } from './open-account'
import type { Life } from './open-life'
import type { RoomHandlers } from './room-handlers'

/** The logins of 11번가, and the way into its seller office for all work there. */
export function openSt11(
  { shell, clock, dataFolder, file, governor }: AppContext,
  { credentialSlots, centerCredentials, settings }: Account,
  life: Life,
) {
  const session = openSt11Session({
    dataFolder,
    clock,
    governor,
    shell,
    saved: credentialSlots.st11,
    centerCredentials,
  })
  const center = openSt11Center({ ...session, governor, shell })
  const addresses = new St11Addresses({
    center: center.products,
    openInCenter: session.openInCenter,
    getSettings: settings.getSettings,
    setSettings: settings.setSettings,
  })
  const refs = new OrderRefs()
  const { locks } = session.accounts
  life.busyWhile(
    () => locks.orders.isBusy(),
    () => locks.products.isBusy(),
  )
  return {
    session,
    center,
    orders: new StoreOrders({
      clock,
      center: center.orders,
      source: new St11Orders({ clock, refs }),
      sold: new SoldHistories({ clock, folder: file('st11-sold-history') }),
      productNumbers: noProductNumbers,
    }),
    orderCenter: new St11OrderCenter({ center: center.orders, session, refs }),
    handlers: {
      stores: {
        st11Addresses: addresses.st11AddressBookView,
        saveSt11Addresses: addresses.saveSt11DeliverySelection,
        openSt11AddressBook: addresses.openSt11AddressBook,
        createSt11SendCloseTemplate: addresses.createSt11SendCloseTemplate,
      },
    } satisfies RoomHandlers,
  }
}
