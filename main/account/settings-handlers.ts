import type { AppSettings, AppSettingsPatch } from '../../shared/account/settings-record'
import type { Handlers } from '../../shared/bridge-contract'
import type { SettingsStore } from './settings'

/** Applies a change of the settings, such as another port to a server. */
type SettingsFollower = (settings: AppSettings, patch: AppSettingsPatch) => unknown

/** The page's calls about settings. `follow` adds what must be applied before the page gets its answer. */
export function settingsHandlers(
  store: Pick<SettingsStore, 'getSettings' | 'setSettings' | 'unread' | 'onSettingsChanged'>,
) {
  const followers: SettingsFollower[] = []
  if (store.unread) {
    // Until the file can be read the defaults have been applied.
    const end = store.onSettingsChanged((settings) => {
      end()
      for (const follow of followers) void follow(settings, settings)
    })
  }
  const handlers: Pick<Handlers['app'], 'getSettings' | 'setSettings'> = {
    getSettings: store.getSettings,
    async setSettings(patch) {
      const settings = store.setSettings(patch)
      // The page asks for the new state of a follower as soon as it has the answer.
      for (const follow of followers) await follow(settings, patch)
      return settings
    },
  }
  return { handlers, follow: (follower: SettingsFollower) => void followers.push(follower) }
}
