import { DAY } from '../../shared/base/time'
import { CenterSelfCheck } from '../diagnostics/center-self-check'
import { governedScript } from '../market/traffic/governed-page'
import type { ProductNumbersCache } from '../market/market-orders'
import { SmartstoreOrderCenter } from '../smartstore/actions/smartstore-order-center'
import { NaverAddresses } from '../smartstore/center/addresses'
import { centerSessions } from '../smartstore/center/center-session'
import { openSmartstoreCenter } from '../smartstore/center/smartstore-center'
import { SmartstoreOrders } from '../smartstore/collection/store-collection'
import { SmartstoreInquiries } from '../smartstore/inquiries/smartstore-inquiries'
import { SmartstoreProductEdits } from '../smartstore/products/product-edits'
import { FormSessions } from '../smartstore/products/product-forms'
import { smartstoreScan } from '../smartstore/products/catalog-scan'
import { smartstoreDeletion } from '../smartstore/products/deletion'
import { openSmartstoreSession } from '../smartstore/session'
import type { StoreList } from '../stores/store-list'
import type { AppContext } from './app-context'
import { checkCenterDaily } from '../smartstore/center/daily-check'
import type { Account } from './open-account'
import type { Life } from './open-life'
import type { RoomHandlers } from './room-handlers'

/** The logins of SmartStore, and the way into its seller center for all work there. */
export function openSmartstore(
  { shell, clock, dataFolder, diagnostics, governor, loginSignals }: AppContext,
  { credentials, centerCredentials, settings }: Account,
  life: Life,
  stores: () => StoreList,
  productNumbers: ProductNumbersCache,
) {
  const session = openSmartstoreSession({
    dataFolder,
    clock,
    governor,
    shell,
    credentials,
    centerCredentials,
    loginSignalChanged: () => loginSignals.emit(),
  })
  const { observeAssets, selfCheck } = new CenterSelfCheck({
    diagnostics,
    governed: (page, run) => governedScript(governor, 'smartstore', page, run),
  })
  const listStores = () => stores().storesForWork()
  const center = openSmartstoreCenter({ governor, shell, session, listStores, observeAssets })
  const withCenterSession = centerSessions(center, governor)
  const addresses = new NaverAddresses({
    clock,
    withCenterSession,
    getSettings: settings.getSettings,
    setSettings: settings.setSettings,
  })
  const orders = new SmartstoreOrders({
    clock,
    governor,
    session,
    center,
    selfCheck,
    productNumbers,
  })

  // While the network was coming back they may have failed.
  life.add({ awake: session.invalidateLoginChecks })
  life.busyWhile(() => session.lock.isBusy())
  life.recurring({
    name: 'SmartStore center check',
    every: DAY,
    where: 'signed-in',
    run: () =>
      checkCenterDaily({
        diagnostics,
        governor,
        listStores,
        smartstore: session,
        center,
        selfCheck,
      }),
  })
  return {
    session,
    orders,
    inquiries: new SmartstoreInquiries({ clock, center, session }),
    orderCenter: new SmartstoreOrderCenter({ center }),
    withCenterSession,
    products: {
      deletion: smartstoreDeletion(withCenterSession),
      scan: smartstoreScan({ clock, withCenterSession }),
      edits: new SmartstoreProductEdits(new FormSessions({ withCenterSession })),
    },
    handlers: {
      stores: {
        naverAddresses: addresses.naverAddressBookView,
        saveNaverAddresses: addresses.saveNaverAddressSelection,
        searchNaverAddress: addresses.searchNaverAddress,
        createNaverAddressBook: addresses.createNaverAddressBook,
      },
    } satisfies RoomHandlers,
  }
}
