import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_APP_SETTINGS, migrateAppSettings } from '../../shared/account/app-settings'
import { pickShared } from '../../shared/account/app-settings-sync'
import type { DiagLogInput } from '../../shared/diagnostics/log-record'
import { fakeClock } from '../base/fake-clock'
import { makeUnreadable } from '../base/fake-unreadable'
import { configureDiagnostics } from '../diagnostics/diag'
import { recordedLog } from '../diagnostics/recorded-log'
import { SettingsStore } from './settings'

let folder: string
let file: string
let logged: DiagLogInput[]
const clock = fakeClock()

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'settings-'))
  file = join(folder, 'settings.json')
  logged = recordedLog()
})
afterEach(() => {
  configureDiagnostics()
  rmSync(folder, { recursive: true })
  vi.restoreAllMocks()
})

const open = () => new SettingsStore({ file, clock })
const saved = (): unknown => JSON.parse(readFileSync(file, 'utf8'))

test('a first start has the defaults and writes nothing until something changes', () => {
  const settings = open()
  expect(settings.getSettings()).toEqual({
    ...DEFAULT_APP_SETTINGS,
    autoFillStores: {},
    autoRotateStores: {},
    tossTemplates: {},
    naverAddresses: {},
    st11Delivery: {},
  })
  expect(settings.lost).toBe(true)
  expect(existsSync(file)).toBe(false)
  expect(logged).toEqual([])

  const answer = settings.setSettings({ theme: 'dark' })
  expect(answer.theme).toBe('dark')
  answer.autoInvoiceStores.s1 = false
  expect(settings.getSettings().autoInvoiceStores).toEqual({})
  expect(saved()).toEqual(settings.getSettings())
  expect(open()).toMatchObject({ lost: false })
  expect(open().getSettings().theme).toBe('dark')
})

test('a file without times gets them once', async () => {
  writeFileSync(file, '{"notify":false,"autoOrderStores":{"s1":{"enabled":true,"minMarginRate":15}}}')
  const { autoOrderStores } = open().getSettings()
  expect(autoOrderStores.s1?.enabledAt).toBe(clock.now())
  expect(saved()).not.toHaveProperty('notify')
  await clock.advance(5000)
  expect(open().getSettings()).toMatchObject({ autoOrderStores, orderAppNotify: 'off' })
})

test.each(['{"theme":"dark"', '', '[]', '7', '\u0000\u0001PK'])(
  'a damaged file (%j) gives the defaults and stays until the next change',
  (content) => {
    writeFileSync(file, content)
    const settings = open()
    expect(settings.getSettings().theme).toBe('system')
    expect(settings.lost).toBe(true)
    expect(readFileSync(file, 'utf8')).toBe(content)
    settings.setSettings({ closeToTray: false })
    expect(saved()).toMatchObject({ theme: 'system', closeToTray: false })
  },
)

test('settings that cannot be read for a moment are neither replaced nor lost', async () => {
  open().setSettings({ theme: 'dark', autoLoginStores: { s1: false } })
  const heal = makeUnreadable(file)
  const settings = open()
  expect([settings.lost, settings.unread]).toEqual([false, true])
  expect(() => settings.resetShared()).toThrow('저장하지 못했습니다')
  heal()
  expect(() => settings.applyRemoteShared(pickShared(migrateAppSettings()))).toThrow('저장하지 못했습니다')
  const heard = vi.fn<() => void>()
  settings.onSettingsChanged(heard)
  await clock.advance(1000)
  expect(heard).toHaveBeenCalledTimes(1)
  settings.applyRemoteShared(pickShared(migrateAppSettings()))
  expect(saved()).toMatchObject({ theme: 'dark', autoLoginStores: { s1: false } })
})

test('a refused change and a full disk leave everything as it was', () => {
  const settings = open()
  settings.setSettings({ theme: 'dark' })
  const heard = vi.fn<() => void>()
  settings.onSettingsChanged(heard)
  settings.onSharedChange(heard)
  expect(() => settings.setSettings({ closeToTray: false, theme: 'pink' })).toThrow('테마 형식이')
  // Nothing can be written there.
  mkdirSync(`${file}.tmp/in-the-way`, { recursive: true })
  expect(() => settings.setSettings({ autoInvoiceDefault: false })).toThrow('저장하지 못했습니다')
  expect(settings.getSettings()).toMatchObject({ theme: 'dark', closeToTray: true, autoInvoiceDefault: true })
  expect(heard).not.toHaveBeenCalled()
})

test('listeners hear of every change, the other computers only of shared ones', () => {
  const stray = vi.spyOn(console, 'error').mockImplementation(() => {})
  const settings = open()
  const [heard, shared] = [vi.fn<(what: unknown) => void>(), vi.fn<(what: unknown) => void>()]
  settings.onSettingsChanged(() => {
    throw new Error('The window is closing')
  })
  settings.onSettingsChanged(heard)
  settings.onSharedChange(shared)
  settings.setSettings({ theme: 'dark' })
  expect(heard).toHaveBeenCalledTimes(1)
  expect(shared).not.toHaveBeenCalled()
  settings.setSettings({ autoInvoiceStores: { s1: false } })
  expect(shared).toHaveBeenCalledWith({
    pending: { autoInvoiceStores: { s1: false } },
    base: { autoInvoiceStores: { s1: null } },
  })
  expect(stray).toHaveBeenCalledTimes(2)

  settings.applyRemoteShared({ ...pickShared(migrateAppSettings()), autoCancelStores: { s2: false } })
  expect(heard).toHaveBeenCalledTimes(3)
  expect(shared).toHaveBeenCalledTimes(1)
  expect(settings.getSettings()).toMatchObject({
    theme: 'dark',
    autoInvoiceStores: {},
    autoCancelStores: { s2: false },
  })
})

test('another account finds defaults in what accounts share, and the computer as it was', () => {
  const settings = open()
  settings.setSettings({
    theme: 'dark',
    autoLoginStores: { s1: false },
    orderKakaoNotify: 'off',
    autoFillPaused: { s1: true },
    tossTemplates: { s1: { deliveryTemplateId: 1 } },
  })
  const after = settings.resetShared()
  expect(after).toMatchObject({
    theme: 'dark',
    autoLoginStores: { s1: false },
    orderKakaoNotify: 'important',
    tossTemplates: {},
  })
  expect(after).not.toHaveProperty('autoFillPaused')
})

test('the log tells who switched the filling of a store', () => {
  const settings = open()
  settings.setSettings({ autoFillStores: { s1: true }, autoFillPaused: { s1: true } })
  settings.applyRemoteShared(pickShared(migrateAppSettings({ autoFillStores: { s1: true } })))
  settings.resetShared()
  expect(logged).toMatchObject([
    {
      code: 'AUTO_FILL_SETTING_CHANGED',
      storeId: 's1',
      message: '자동 채우기 켬 · 일시 중지 — 이 PC에서 바꿈',
    },
    { message: '일시 중지 풀림 — 서버 동기화(다른 PC 또는 서버 값)로 바뀜' },
    { message: '자동 채우기 끔 — 다른 계정 로그인으로 초기화' },
  ])
})
