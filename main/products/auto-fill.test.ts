import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AppSettings } from '../../shared/account/settings-record'
import { DEFAULT_APP_SETTINGS } from '../../shared/account/app-settings'
import { configureDiagnostics } from '../diagnostics/diag'
import { recordedLog } from '../diagnostics/recorded-log'
import { AutoFill } from './auto-fill'
import type { RegisterProducts } from './registration-port'

const on = { enabled: true, mode: 'count', count: 1000 } as const
const registered = { registered: [], failed: [], excluded: [], replaced: 0, enrichPending: 0 }
let settings: AppSettings
let loggedIn: Set<string>
let codes: string[]
let current: number
let register: ReturnType<typeof vi.fn<RegisterProducts>>
let capacity: ReturnType<typeof vi.fn<(storeId: string) => Promise<{ current: number; room: number }>>>
let enriched: string[]
let log: ReturnType<typeof recordedLog>
let fill: AutoFill

beforeEach(() => {
  log = recordedLog()
  settings = { ...DEFAULT_APP_SETTINGS, autoFillStores: { a: on, b: on } }
  loggedIn = new Set(['a', 'b'])
  codes = []
  current = 990
  enriched = []
  register = vi.fn<RegisterProducts>(async () => registered)
  capacity = vi.fn(async () => ({ current, room: 5000 }))
  fill = new AutoFill({
    market: 'naver',
    settings: () => settings,
    listStores: async () => [
      { storeId: 'a', title: '', managedBy: 'app' },
      { storeId: 'web', title: '' },
      { storeId: 'toss', title: '', managedBy: 'app', marketplaceType: 'toss' },
      { storeId: 'busy', title: '', managedBy: 'app' },
      { storeId: 'b', title: '', managedBy: 'app', marketplaceType: 'naver' },
    ],
    isBusy: (storeId) => storeId === 'busy',
    checkStatus: async (storeId) => ({ state: loggedIn.has(storeId) ? 'logged-in' : 'logged-out' }),
    capacity,
    pendingCodes: (storeId) => (storeId === 'a' ? codes : []),
    enrich: async (storeId) => void enriched.push(storeId),
    register,
  })
})
afterEach(() => configureDiagnostics())

test('each store is filled up to its target, in portions', async () => {
  await fill.run()
  current = 0
  loggedIn.delete('b')
  await fill.run()
  expect(register.mock.calls).toEqual([
    ['a', { count: 10 }, { automatic: true }],
    ['b', { count: 10 }, { automatic: true }],
    ['a', { count: 500 }, { automatic: true }],
  ])
  expect(await fill.isIncomplete('a')).toBe(true)
  expect(await fill.isIncomplete('toss')).toBe(false)
})

test('codes that a person has named are registered whatever is switched on', async () => {
  settings.autoFillPaused = { a: true, b: true }
  codes = ['W000001']
  await fill.run()
  expect(register.mock.calls).toEqual([['a', { ids: codes }, { resumePreparation: true }]])
  expect(enriched).toEqual(['a', 'b'])
})

test('a store that is switched off while its center is asked stays as it is', async () => {
  capacity.mockImplementation(async () => {
    settings = { ...settings, autoFillPaused: { a: true }, autoFillStores: { a: on } }
    return { current, room: 5000 }
  })
  await fill.run()
  expect(register).not.toHaveBeenCalled()
})

test('one store that fails does not keep the others waiting', async () => {
  register.mockRejectedValueOnce(new Error('등록 한도'))
  await fill.run()
  expect(register).toHaveBeenCalledTimes(2)
  expect(log).toMatchObject([{ code: 'AUTO_FILL_FAILED', message: '등록 한도', storeId: 'a' }])
})
