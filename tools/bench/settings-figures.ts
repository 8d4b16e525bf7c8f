import { join } from 'node:path'
import { SettingsStore } from '../../main/account/settings'
import { systemClock } from '../../main/base/clock'
import type { FigureGroup } from './figure'
import { inFolder, medianOf, timed } from './measure'

const STORES = 50

export const settingsFigures: FigureGroup = {
  async settings() {
    const value = await inFolder((folder) => {
      const settings = new SettingsStore({ file: join(folder, 'settings.json'), clock: systemClock })
      const ids = Array.from({ length: STORES }, (_, store) => `store-${store}`)
      const flags = (on: boolean) => Object.fromEntries(ids.map((id) => [id, on]))
      settings.setSettings({ autoCancelStores: flags(true), autoFillStores: flags(true) })
      let on = false
      return medianOf(100, () => {
        on = !on
        return timed(() => settings.setSettings({ autoInvoiceStores: flags(on) }))
      })
    })
    return [{ name: 'settings-saved', value, unit: 'ms', goal: 10 }]
  },
}
