import type { StoreSettingsView } from '../../shared/stores/store-record'
import { isAppManaged } from '../../shared/stores/stores'
import { ask, dataOf } from './bridge'
import { saveNotificationPhones } from './notification-settings'

/**
 * What the settings drawers of orders and of inquiries know of our stores, and whether KakaoTalk messages can be sent.
 * `changed` is called when that has become another.
 */
export function notifiedStores(changed: () => void) {
  let stores: readonly StoreSettingsView[] = []
  let available = false
  const leave = kovela.kakao.onUpdated((status) => {
    available = status.available
    changed()
  })
  return {
    get list() {
      return stores
    },
    get available() {
      return available
    },
    async load() {
      const rows = await dataOf(kovela.stores.list())
      stores = await Promise.all(
        rows.filter(isAppManaged).map(({ storeId }) => dataOf(kovela.stores.getSettings(storeId))),
      )
      const status = await ask(kovela.kakao.status())
      available = status.ok && status.data.available
    },
    savePhone: (targets: readonly StoreSettingsView[], text: string) =>
      saveNotificationPhones(targets, text, async (storeId, patch) => {
        const saved = await dataOf(kovela.stores.saveSettings(storeId, patch))
        stores = stores.map((store) => (store.storeId === storeId ? saved : store))
      }),
    leave,
  }
}
