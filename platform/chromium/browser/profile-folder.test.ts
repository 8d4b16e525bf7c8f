/*
 * Runs `prepareProfile` on real temporary folders in four states and checks both that our settings
 * are there and whether the old profile survived. A second test covers how the newest version is
 * picked from folder names.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { latestVersion } from './browser-version'
import { prepareProfile } from './profile-folder'

test.each([
  { name: 'a new one', saved: undefined, isKept: false },
  {
    name: 'one that has lost our settings',
    saved: '{"theirs":1,"translate":{"enabled":true}}',
    isKept: true,
  },
  { name: 'a damaged one', saved: '{"theirs":1,"tran\0\0\0', isKept: false },
  { name: 'one of a newer browser', saved: '{"theirs":1}', lastVersion: '158.0.1.2', isKept: false },
])('every profile has our settings: $name', async ({ saved, lastVersion = '157.0.1.2', isKept }) => {
  const folder = mkdtempSync(join(tmpdir(), 'profile-'))
  const file = join(folder, 'Default', 'Preferences')
  if (saved !== undefined) {
    // Stands for the browser's other data: it disappears only if the whole profile is removed, not
    // if just the preferences are rewritten.
    mkdirSync(join(folder, 'Default', 'Local Storage'), { recursive: true })
    writeFileSync(file, saved)
    // Only the main numbers count: 158 is above the 157 that is about to start, so that profile is
    // removed; 157 against 157 stays.
    writeFileSync(join(folder, 'Last Version'), lastVersion)
  }
  await prepareProfile(folder, '157.0.1.2')
  const preferences = JSON.parse(readFileSync(file, 'utf8'))
  expect(preferences).toMatchObject({ translate: { enabled: false }, profile: { cookie_controls_mode: 0 } })
  expect(preferences.theirs).toBe(isKept ? 1 : undefined)
  expect(existsSync(join(folder, 'Default', 'Local Storage'))).toBe(isKept)
  rmSync(folder, { recursive: true })
})

test('the version of a program on Windows is that of its newest folder', () => {
  // Sorted as plain text, 90 would come after 110. Names without a four-part number are ignored.
  const names = ['157.0.8100.90', 'chrome.exe', '157.0.8100.110', 'Dictionaries']
  expect(latestVersion(names)).toBe('157.0.8100.110')
})
