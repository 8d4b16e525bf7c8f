import type { AppSettings } from '../../../shared/account/settings-record'
import type { Handlers } from '../../../shared/bridge-contract'
import type { SettingsStore } from '../../account/settings'

interface SettingsHandlersDeps {
  settings: Pick<SettingsStore, 'getSettings' | 'setSettings'>
  applyPreventSleep: (on: boolean) => void
  applyLaunchAtLogin: (on: boolean) => void
  /** The notices of the system read anew what they may show. */
  applySystemNotices: () => void
  /** Starts, moves or stops the server for AI agents. */
  applyMcpSettings: () => Promise<void>
}

/** What the person sets on the page, and what must follow it at once. */
export function settingsHandlers(
  deps: SettingsHandlersDeps,
): Pick<Handlers['app'], 'getSettings' | 'setSettings'> {
  return {
    getSettings: deps.settings.getSettings,

    async setSettings(patch): Promise<AppSettings> {
      const settings = deps.settings.setSettings(patch)
      deps.applyPreventSleep(settings.preventSleep)
      if (patch.launchAtLogin !== undefined) deps.applyLaunchAtLogin(settings.launchAtLogin)
      deps.applySystemNotices()
      // The page asks for the server's state as soon as it has the answer.
      if (patch.mcpEnabled !== undefined || patch.mcpPort !== undefined) await deps.applyMcpSettings()
      return settings
    },
  }
}
