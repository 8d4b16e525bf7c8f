import { settingsHandlers } from '../account/settings-handlers'
import { SettingsSyncEngine } from '../account/settings-sync'
import type { AppContext } from './app-context'
import type { Account } from './open-account'
import type { Life } from './open-life'
import type { RoomHandlers } from './room-handlers'
import { applyLaunchAtLogin } from './window/login-item'

export type Settings = ReturnType<typeof openSettings>

/** Keeps the settings in step with the seller's other computers, and the desktop in step with the settings. */
export function openSettings(
  { shell, clock, file, ends }: AppContext,
  { api, settings }: Account,
  life: Life,
) {
  const sync = new SettingsSyncEngine({
    api,
    settings,
    automationOwner: life.automationOwner,
    file: file('settings-sync.json'),
    clock,
  })
  settings.onSharedChange(sync.onLocalChange)
  life.onLeaseChanged(() => {
    // Only the computer with the automatic work hands in the account's first settings.
    if (sync.snapshot().version === 0) void sync.triggerSync()
  })
  life.add({
    start(userId) {
      if (userId !== undefined) void sync.start(userId)
    },
    stop: sync.stop,
    awake: () => void sync.triggerSync(),
  })

  const { handlers, follow } = settingsHandlers(settings)
  const { preventSleep, launchAtLogin } = settings.getSettings()
  shell.power.preventSleep(preventSleep)
  ends.add(() => void shell.power.preventSleep(false))
  applyLaunchAtLogin(shell, launchAtLogin)
  follow((changed) => shell.power.preventSleep(changed.preventSleep))
  follow((changed, patch) => {
    if (patch.launchAtLogin !== undefined) applyLaunchAtLogin(shell, changed.launchAtLogin)
  })
  return { follow, handlers: { app: handlers } satisfies RoomHandlers }
}
