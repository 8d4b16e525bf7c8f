/*
 * Checks in which order followers, the answer and a refusal come out of `settingsHandlers`, first
 * over a bare object in place of the store, then over a real `SettingsStore` on a temporary file.
 * Both tests register followers and compare what these recorded, so the order and number of the
 * entries are the result.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { applyAppSettingsPatch, migrateAppSettings } from '../../shared/account/app-settings'
import { MINUTE } from '../../shared/base/time'
import { fakeClock } from '../base/fake-clock'
import { makeUnreadable } from '../base/fake-unreadable'
import { SettingsStore } from './settings'
import { settingsHandlers } from './settings-handlers'

test.each([
  [{ mcpPort: 5000 }, ['sleep true', 'server moved to 5000', 'answered']],
  [{ preventSleep: false }, ['sleep false', 'answered']],
  [{ mcpPort: 80 }, ['refused']],
])('the page is answered when everything has followed the change %j', async (patch, expected) => {
  const done: string[] = []
  const { handlers, follow } = settingsHandlers({
    getSettings: migrateAppSettings,
    setSettings: (change) => applyAppSettingsPatch(migrateAppSettings(), change),
    unread: false,
    onSettingsChanged: () => () => {},
  })
  follow(({ preventSleep }) => done.push(`sleep ${preventSleep}`))
  // Records its entry only after yielding, so the follower's work is not yet done when its call
  // returns.
  follow(async ({ mcpPort }, { mcpPort: changed }) => {
    await Promise.resolve()
    if (changed !== undefined) done.push(`server moved to ${mcpPort}`)
  })
  await Promise.resolve(handlers.setSettings(patch)).then(
    () => done.push('answered'),
    () => done.push('refused'),
  )
  expect(done).toEqual(expected)
})

test('settings that were locked at the start are applied when they can be read', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'settings.json')
  writeFileSync(file, JSON.stringify({ mcpEnabled: true, launchAtLogin: false }))
  // Locked before the store is built, because `settingsHandlers` looks at `unread` just once, when
  // it is called.
  const heal = makeUnreadable(file)
  const clock = fakeClock()
  const { follow } = settingsHandlers(new SettingsStore({ file, clock }))
  const applied: unknown[] = []
  follow((_settings, { mcpEnabled, launchAtLogin }) => applied.push([mcpEnabled, launchAtLogin]))
  heal()
  await clock.advance(MINUTE)
  // One call only, and its patch is the whole settings, so `launchAtLogin: false` arrives as well.
  expect(applied).toEqual([[true, false]])
})
