import type { StoreSettingsView } from '../../../shared/stores/store-record'
import { isAppManaged } from '../../../shared/stores/stores'
import { ask, dataOf } from '../bridge'
import { saveNotificationPhones } from './notification-settings'

/**
 * What the settings drawers of orders and of inquiries know of our stores, and whether KakaoTalk messages can be sent.
 * `changed` is called when that has become another, or the settings have, which may happen on another computer.
 */
export function notifiedStores(changed: () => void) {
  let stores: readonly StoreSettingsView[] = []
  let available = false
  /** By the computer that does the automatic work. Only that one learns whether messages can be sent. */
  let sentElsewhere = false
  const ends = [
    kovela.kakao.onUpdated((status) => {
      available = status.available
      changed()
    }),
    kovela.app.onSettingsUpdated(changed),
  ]
  return {
    get list() {
      return stores
    },
    get available() {
      return available || sentElsewhere
    },
    async load() {
      const before = new Set(stores)
      const rows = await dataOf(kovela.stores.list())
      const read = await Promise.all(
        rows.filter(isAppManaged).map(({ storeId }) => dataOf(kovela.stores.getSettings(storeId))),
      )
      // What the seller has saved in the meantime is newer.
      const saved = new Map(
        stores.filter((store) => !before.has(store)).map((store) => [store.storeId, store]),
      )
      stores = read.map((store) => saved.get(store.storeId) ?? store)
      const [status, lease] = await Promise.all([ask(kovela.kakao.status()), ask(kovela.automation.status())])
      available = status.ok && status.data.available
      sentElsewhere = lease.ok && !lease.data.isOwner && lease.data.ownerDeviceId !== ''
    },
    savePhone: (targets: readonly StoreSettingsView[], text: string) =>
      saveNotificationPhones(targets, text, async (storeId, patch) => {
        const saved = await dataOf(kovela.stores.saveSettings(storeId, patch))
        stores = stores.map((store) => (store.storeId === storeId ? saved : store))
      }),
    leave() {
      for (const end of ends) end()
    },
  }
}
