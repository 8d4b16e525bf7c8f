import { DAY } from '../../shared/base/time'
import type { NaverAddressBookView } from '../../shared/smartstore/address-book'
import type { St11AddressBookView } from '../../shared/st11/address-book'
import type { TossTemplatesView } from '../../shared/toss/templates'
import { st11Store, stores, tossStore } from '../../stand-ins/seed'
import type { Application } from '../application'
import { ask } from './ask'
import { press } from './page-actions'

/** Chooses what each logged-in store needs before it works by itself, as its seller did on the first day. */
export async function setUpShop(application: Application) {
  const call = <Data>(name: string, ...given: unknown[]) =>
    ask<Data>(application, `${name}(${given.map((one) => JSON.stringify(one)).join()})`)

  for (const { storeId } of stores.slice(0, 2)) {
    // Both stores share a login.
    const book = await call<NaverAddressBookView>('stores.naverAddresses', storeId)
    await call('stores.saveNaverAddresses', storeId, {
      releaseAddressId: book.releaseAddresses[0]?.id,
      returnAddressId: book.refundExchangeAddresses[0]?.id,
    })
  }

  const { delivery, returns } = await call<TossTemplatesView>('stores.tossTemplates', tossStore.storeId)
  await call('stores.saveTossTemplates', tossStore.storeId, {
    deliveryTemplateId: delivery.find(({ problems }) => problems.length === 0)?.id,
    exchangeRefundTemplateId: returns[0]?.id,
  })

  // What the seller office proposes.
  const { selection } = await call<St11AddressBookView>('stores.st11Addresses', st11Store.storeId)
  await call('stores.saveSt11Addresses', st11Store.storeId, selection)

  const [{ storeId }] = stores
  const autoOrder = { enabled: true, minMarginRate: 10, enabledAt: Date.now() - 2 * DAY }
  await call('app.setSettings', { autoOrderStores: { [storeId]: autoOrder } })
  // The list of what was left to do had opened by itself.
  await press(application, '닫기')
  // After a real press no ring would show where the focus went.
  await application.page('document.activeElement.blur()')
}
