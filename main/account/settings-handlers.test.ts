import { expect, test } from 'vitest'
import { applyAppSettingsPatch, migrateAppSettings } from '../../shared/account/app-settings'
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
  })
  follow(({ preventSleep }) => done.push(`sleep ${preventSleep}`))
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
