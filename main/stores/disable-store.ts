import { entryOf } from '../../shared/stores/per-store'
import type { SettingsStore } from '../account/settings'

/** Turns the automatic orders of a store off after they have gone wrong. Only a person turns them on again. */
export function disableStore(
  { getSettings, setSettings }: Pick<SettingsStore, 'getSettings' | 'setSettings'>,
  storeId: string,
) {
  const { autoOrderStores } = getSettings()
  const setting = entryOf(autoOrderStores, storeId)
  if (!setting?.enabled) return
  setSettings({ autoOrderStores: { ...autoOrderStores, [storeId]: { ...setting, enabled: false } } })
}
