/*
 * These tests run the settings handlers on the real settings patching and write each follow-up
 * into one list, which shows both what was called and in which order.
 */
import { expect, test } from 'vitest'
import { applyAppSettingsPatch, migrateAppSettings } from '../../../shared/account/app-settings'
import { settingsHandlers } from './settings-handlers'

test.each([
  [{ theme: 'dark' }, ['sleep true', 'notices']],
  [{ preventSleep: false, launchAtLogin: false }, ['sleep false', 'login item false', 'notices']],
  [{ mcpPort: 5000 }, ['sleep true', 'notices', 'server moved']],
  [{ mcpPort: 80 }, ['refused']],
])('after the change %j: %j', async (patch, expected) => {
  const done: string[] = []
  const { setSettings } = settingsHandlers({
    settings: {
      getSettings: migrateAppSettings,
      setSettings: (change) => applyAppSettingsPatch(migrateAppSettings(), change),
    },
    applyPreventSleep: (on) => done.push(`sleep ${on}`),
    applyLaunchAtLogin: (on) => done.push(`login item ${on}`),
    applySystemNotices: () => done.push('notices'),
    applyMcpSettings: async () => {
      await Promise.resolve()
      done.push('server moved')
    },
  })
  // A port of 80 makes the patching throw. As the handler is async, that arrives as a rejection,
  // before any follow-up has run, so the list holds 'refused' alone.
  await Promise.resolve(setSettings(patch)).catch(() => done.push('refused'))
  expect(done).toEqual(expected)
})
