import type { AppSettings, AppSettingsPatch } from '../../shared/account/settings-record'
import type { Handlers } from '../../shared/bridge-contract'
import type { SettingsStore } from './settings'

/** Does what a change of the settings asks for, such as moving a server to another port. */
export type SettingsFollower = (settings: AppSettings, patch: AppSettingsPatch) => unknown

/** What the person sets on the page. Whatever must follow at once joins with `follow`. */
export function settingsHandlers(store: Pick<SettingsStore, 'getSettings' | 'setSettings'>) {
  const followers: SettingsFollower[] = []
  const handlers: Pick<Handlers['app'], 'getSettings' | 'setSettings'> = {
    getSettings: store.getSettings,
    async setSettings(patch) {
      const settings = store.setSettings(patch)
      // The page asks for the new state of a follower as soon as it has the answer.
      // oxlint-disable-next-line no-await-in-loop -- in their order
      for (const follow of followers) await follow(settings, patch)
      return settings
    },
  }
  return { handlers, follow: (follower: SettingsFollower) => void followers.push(follower) }
}
