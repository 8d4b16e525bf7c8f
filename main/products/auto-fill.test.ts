import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AppSettings } from '../../shared/account/settings-record'
import { DEFAULT_APP_SETTINGS } from '../../shared/account/app-settings'
import { HOUR } from '../../shared/base/time'
import type { MarketplaceType } from '../../shared/market/marketplace'
import { emptyResult } from '../../shared/products/registration-record'
import { configureDiagnostics } from '../diagnostics/diag'
import { recordedLog } from '../diagnostics/recorded-log'
import type { MarketFilling, StoreRoom } from '../market/products/registration/filling'
import type { MarketRegistration } from '../market/products/registration/registration'
import { AutoFill } from './auto-fill'
import type { RegisterProducts } from './registration-port'

const on = { enabled: true, mode: 'count', count: 1000 } as const
const registered = emptyResult()
let settings: AppSettings
let isOwner: boolean
let loggedIn: Set<string>
let codes: string[]
let unfinished: Set<string>
let capacity: ReturnType<typeof vi.fn<(storeId: string) => Promise<StoreRoom>>>
let register: ReturnType<typeof vi.fn<RegisterProducts>>
let isBusy: (storeId: string) => boolean
/** What the marketplace was asked. */
let asked: string[]
let log: ReturnType<typeof recordedLog>

beforeEach(() => {
  log = recordedLog()
  settings = { ...DEFAULT_APP_SETTINGS, autoFillStores: { a: on, b: on } }
  isOwner = true
  loggedIn = new Set(['a', 'b'])
  codes = []
  unfinished = new Set()
  asked = []
  register = vi.fn<RegisterProducts>(async () => registered)
  capacity = vi.fn(async () => ({ current: 990, room: 5000 }))
  isBusy = () => false
})
afterEach(() => configureDiagnostics())

interface Options {
  market?: MarketplaceType
  filling?: Partial<MarketFilling>
  registration?: Pick<MarketRegistration, 'closed' | 'allowance' | 'rests'>
}

const open = ({ market = 'naver', filling = {}, registration = {} }: Options = {}) =>
  new AutoFill({
    market,
    registration,
    settings: () => settings,
    automationOwner: () => isOwner,
    listStores: async () => [
      { storeId: 'web', title: '', marketplaceType: market },
      { storeId: 'a', title: '', managedBy: 'app', marketplaceType: market },
      { storeId: 'other', title: '', managedBy: 'app', marketplaceType: market === 'toss' ? 'st11' : 'toss' },
      { storeId: 'b', title: '', managedBy: 'app', marketplaceType: market },
    ],
    isBusy: (storeId) => isBusy(storeId),
    checkStatus: async (storeId) => {
      asked.push(`login ${storeId}`)
      return { state: loggedIn.has(storeId) ? 'logged-in' : 'logged-out' }
    },
    register,
    counted: () => {},
    assertOpen: () => {},
    filling: {
      every: HOUR,
      mostProducts: 500,
      capacity,
      pendingCodes: (storeId) => (storeId === 'a' ? codes : []),
      unfinished: {
        has: (storeId) => unfinished.has(storeId),
        complete: async (storeId) => void asked.push(`complete ${storeId}`),
      },
      ...filling,
    },
  })

const runs = () => register.mock.calls.map(([storeId, request]) => [storeId, ...Object.values(request)])

test('each store is filled up to its target, in portions', async () => {
  const fill = open()
  await fill.run()
  capacity.mockResolvedValue({ current: 0, room: 5000 })
  loggedIn.delete('b')
  await fill.run()
  expect(register.mock.calls).toEqual([
    ['a', { count: 10 }, { automatic: true }],
    ['b', { count: 10 }, { automatic: true }],
    ['a', { count: 500 }, { automatic: true }],
  ])
  expect(await fill.isIncomplete('a')).toBe(true)
  expect(await fill.isIncomplete('other')).toBe(false)
})

test.each([
  ['toss', 'limit', 12_000, 9990, 10],
  ['toss', 'limit', 12_000, 11_000, undefined],
  ['st11', 'count', 6000, 0, 40],
  ['st11', 'limit', 6000, 4995, 5],
] as const)(
  'a marketplace without a limit of its own (%s, %s %i) is filled from %i by %s',
  async (market, mode, count, current, expected) => {
    settings.autoFillStores = { a: { enabled: true, mode, count } }
    capacity.mockResolvedValue({ current })
    await open({ market, filling: { mostProducts: 40 } }).run()
    expect(runs()).toEqual(expected === undefined ? [] : [['a', expected]])
  },
)

test('what is unfinished and what a person has named comes first, whatever is switched on', async () => {
  settings.autoFillPaused = { a: true, b: true }
  const fill = open()
  await fill.run()
  expect(asked).toEqual([])
  codes = ['W000001']
  unfinished.add('b')
  const named = ['a', { ids: codes }, { resumePreparation: true }]
  await fill.run()
  expect(register.mock.calls).toEqual([named])
  expect(asked).toEqual(['login a', 'login b', 'complete b'])
  // Only this computer knows what was named here. Everything else is done by another one.
  isOwner = false
  settings.autoFillPaused = {}
  await fill.run()
  expect(register.mock.calls).toEqual([named, named])
  expect(asked.slice(3)).toEqual(['login a'])
})

test('what a person has named waits while the store may get nothing more today', async () => {
  codes = ['W000001']
  await open({ registration: { allowance: () => 0 } }).run()
  expect(asked).toEqual([])
})

test('a store that is switched off while its center is asked stays as it is', async () => {
  capacity.mockImplementation(async () => {
    settings = { ...settings, autoFillPaused: { a: true }, autoFillStores: { a: on } }
    return { current: 990, room: 5000 }
  })
  await open().run()
  expect(register).not.toHaveBeenCalled()
})

test('the limits of the marketplace are kept, and only a rest keeps from completing products', async () => {
  const allowance = vi.fn(() => 3)
  const closed = vi.fn<() => Error | undefined>()
  const rests = { isOn: vi.fn((storeId: string) => storeId === 'b'), begin: () => 0 }
  const takesMore = vi.fn(async () => true)
  const fill = open({ filling: { takesMore }, registration: { allowance, closed, rests } })
  unfinished = new Set(['a', 'b'])
  await fill.run()
  expect(runs()).toEqual([['a', 3]])
  allowance.mockReturnValue(0)
  await fill.run()
  allowance.mockReturnValue(3)
  closed.mockReturnValue(new Error('쿨다운'))
  await fill.run()
  closed.mockReset()
  takesMore.mockResolvedValueOnce(false)
  await fill.run()
  expect(runs()).toHaveLength(1)
  expect(asked.filter((call) => call.startsWith('complete'))).toEqual(Array(4).fill('complete a'))
  expect(log).toEqual([])
})

test('one store that fails does not keep the others waiting, whatever fails', async () => {
  register.mockRejectedValueOnce(new Error('등록 한도'))
  const fill = open()
  await fill.run()
  isBusy = (storeId) => {
    if (storeId === 'a') throw new Error('기록을 확인하세요')
    return false
  }
  await fill.run()
  expect(runs().map(([storeId]) => storeId)).toEqual(['a', 'b', 'b'])
  expect(log).toMatchObject([
    { code: 'AUTO_FILL_FAILED', message: '등록 한도', storeId: 'a' },
    { code: 'AUTO_FILL_FAILED', message: '기록을 확인하세요', storeId: 'a' },
  ])
})

test('a run of an hour keeps no other store waiting, and no store gets two', async () => {
  let end = () => {}
  register.mockImplementationOnce(async () => {
    await new Promise<void>((resolve) => (end = resolve))
    return registered
  })
  const fill = open()
  const first = fill.run()
  await expect.poll(() => register).toHaveBeenCalled()
  await fill.run()
  expect(runs()).toEqual([
    ['a', 10],
    ['b', 10],
  ])
  // Another computer has taken over: the first pass does not go on.
  isOwner = false
  end()
  await first
  expect(register).toHaveBeenCalledTimes(2)
  isOwner = true
  await fill.run()
  expect(register).toHaveBeenCalledTimes(4)
})
