import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_APP_SETTINGS } from '../../../shared/account/app-settings'
import type { AppSettings } from '../../../shared/account/settings-record'
import { DAY, MINUTE, SECOND } from '../../../shared/base/time'
import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import type { RegistrationProgress } from '../../../shared/products/registration-record'
import { preparedProduct } from '../../../shared/products/testing'
import type { StoreSettingsView } from '../../../shared/stores/store-record'
import { type FakeClock, fakeClock } from '../../base/fake-clock'
import { configureDiagnostics } from '../../diagnostics/diag'
import { recordedLog } from '../../diagnostics/recorded-log'
import { ProductOperations } from '../../market/product-operations'
import {
  type MarketRegistration,
  refusal,
  type RegistrationRun,
  StoreSetupError,
} from '../../market/products/registration/registration'
import { poolWith } from '../../market/products/registration/fake-run'
import { KeptCodes } from '../preparation/kept-codes'
import type { PrepareProducts } from '../../market/products/preparation'
import { RegistrationGuard } from './guard'
import { ProductRegistration } from './product-registration'
import { RegistrationRecords } from './records'

/* What all marketplaces have in common, shown on one that registers a product when the test says so. */

const storeId = 'one'
const store: StoreSettingsView = {
  storeId,
  title: '하나',
  marketplaceType: 'toss',
  hasOwnerclanPassword: true,
  serviceCenterPhone: '02-000-0000',
  credentials: {},
}
const automatic = { automatic: true } as const
const codes = ['W000001', 'W000002', 'W000003', 'W000004', 'W000005']

let clock: FakeClock
let operations: ProductOperations
let settings: AppSettings
let phone: string | undefined
/** The backend's, for the store's settings. */
let answer: (settings: StoreSettingsView) => StoreSettingsView | Promise<StoreSettingsView>
let progress: RegistrationProgress | undefined
let log: DiagLogInput[]
let market: MarketRegistration
let work: (run: RegistrationRun) => Promise<void>
let pool: PreparedProduct[]
const prepareProducts = vi.fn<PrepareProducts>(async () => [])
const folder = mkdtempSync(join(tmpdir(), 'codes-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))
const keptCodes = new KeptCodes({ folder, clock: { now: () => clock.now() } })
/** Those that later runs are to register. */
const kept = () => keptCodes.get(storeId)
let runTasks: ReturnType<typeof vi.fn<(storeId: string) => Promise<void>>>
let registration: ProductRegistration

beforeEach(() => {
  clock = fakeClock()
  operations = new ProductOperations()
  phone = store.serviceCenterPhone
  answer = (view) => view
  progress = undefined
  log = recordedLog()
  pool = codes.map((productId) => preparedProduct({ productId }))
  rmSync(folder, { recursive: true, force: true })
  settings = {
    ...DEFAULT_APP_SETTINGS,
    autoFillStores: { [storeId]: { enabled: true, mode: 'count', count: 9 } },
  }
  work = async () => {}
  runTasks = vi.fn(async () => {})
  market = {
    register: (run) => work(run),
    preview: async () => ({ candidates: [] }),
    requireSetup: () => {},
  }
  const records = new RegistrationRecords({ changed: (record) => (progress = record) })
  const only = { registration: market }
  registration = new ProductRegistration({
    clock,
    api: { getStoreSettings: async () => answer({ ...store, serviceCenterPhone: phone }) },
    markets: { naver: only, toss: only, st11: only },
    pool: {
      ...poolWith(() => pool),
      prepareProducts: (...request) => prepareProducts(...request),
      codes: keptCodes,
    },
    records,
    guard: new RegistrationGuard({
      lease: { standing: () => 'owner', waitForOwner: async () => 'owner', automationStopMessage: () => '' },
      getSettings: () => settings,
      records,
      productOperations: operations,
    }),
    productOperations: operations,
    runTasks: (id) => runTasks(id),
    refreshOrders() {},
  })
})
afterEach(() => {
  configureDiagnostics()
  expect([operations.centerProductOperation(storeId), operations.isCenterRegistering(storeId)]).toEqual([
    undefined,
    false,
  ])
})

const register = (options = {}) => registration.registerProducts(storeId, { ids: ['W000001'] }, options)
const preview = () => registration.previewRandomProducts(storeId, { count: 1 })
const obstacle = () => registration.obstacle(storeId)

test('nothing is tried while the marketplace takes no new products', async () => {
  work = vi.fn(async () => {})
  market.closed = (_, kind) =>
    refusal(kind === undefined ? '잠시 후 다시 시도하세요' : '다음 기회로 미뤘습니다')
  await expect(registration.startProductRegistration(storeId, { count: 1 })).rejects.toThrow('잠시 후')
  expect(progress).toBeUndefined()
  await expect(preview()).rejects.toThrow('잠시 후')
  await expect(register(automatic)).rejects.toThrow('다음 기회로')
  expect(progress).toMatchObject({ state: 'failed', error: '다음 기회로 미뤘습니다' })
  expect(await obstacle()).toBe('다음 기회로 미뤘습니다')
  expect(work).not.toHaveBeenCalled()
})

test('what is not set up is told to a person, and lets the store rest', async () => {
  const begin = vi.fn(() => 0)
  market.rests = { begin, isOn: () => false }
  expect(await obstacle()).toBeUndefined()
  phone = ' '
  await expect(register()).rejects.toThrow('A/S 전화번호')
  market.requireSetup = () => {
    throw new StoreSetupError('NO_TEMPLATE', '템플릿이 없습니다.', '스토어 설정에서 고르세요.')
  }
  await expect(preview()).rejects.toThrow('템플릿이 없습니다. 스토어 설정에서 고르세요.')
  expect(begin).not.toHaveBeenCalled()
  expect((await register(automatic)).stopped).toContain('템플릿이 없습니다.')
  expect(begin).toHaveBeenCalledExactlyOnceWith(storeId)
  expect(await obstacle()).toContain('템플릿이 없습니다.')
})

test('named products that a run does not get to are left to the next one', async () => {
  market.underWay = () => new Set(['W000003'])
  work = async ({ choose, result }) => {
    const products = await choose(
      async () =>
        ({ productId }) =>
          productId === 'W000002' ? '이미 등록된 상품입니다.' : undefined,
    )
    // The application may end at any moment.
    expect(kept()).toEqual(products.map(({ productId }) => productId))
    const one = { productId: 'W000001', productName: '', originProductNo: '1' }
    result.registered.push(one)
    result.failed.push({ productId: 'W000004', reason: '상품명' })
    result.stopped = '잠시 쉬었다가 이어서 등록합니다.'
  }
  await registration.registerProducts(storeId, { ids: codes })
  expect(kept()).toEqual(['W000005'])
})

test('codes that were typed are kept from the press on, unless they were refused', async () => {
  let refuse: (error: Error) => void = () => {}
  answer = () => new Promise((_, reject) => (refuse = reject))
  const begun = registration.startProductRegistration(storeId, { ids: codes })
  expect(kept()).toEqual(codes)
  refuse(new Error('서버 응답 없음'))
  await expect(begun).rejects.toThrow()
  expect(kept()).toEqual([])
})

test('a named product that was not to blame has three tries', async () => {
  work = async ({ choose, result }) => {
    for (const { productId } of await choose(async () => () => undefined)) {
      result.excluded.push({ productId, reason: '이미지 서버 응답 없음', again: true })
    }
  }
  await registration.registerProducts(storeId, { ids: ['W000001'] })
  for (const left of [1, 0]) {
    expect(kept()).toEqual(['W000001'])
    await registration.registerProducts(storeId, { ids: kept() }, { resumePreparation: true })
    expect(kept()).toHaveLength(left)
  }
})

test('codes wait for a week, and longer while runs get on with them', async () => {
  work = async ({ choose, result }) => {
    const [first] = await choose(async () => () => undefined)
    await clock.advance(6 * DAY)
    result.registered.push({ productId: first?.productId ?? '', productName: '', originProductNo: '1' })
  }
  await registration.registerProducts(storeId, { ids: codes })
  await clock.advance(6 * DAY)
  await registration.registerProducts(storeId, { ids: kept() }, { resumePreparation: true })
  await clock.advance(6 * DAY)
  expect(kept()).toEqual(codes.slice(2))
  work = async ({ choose }) => {
    await choose(async () => () => undefined)
  }
  await registration.registerProducts(storeId, { ids: kept() }, { resumePreparation: true })
  await clock.advance(DAY)
  expect(kept()).toEqual([])
})

test.each([
  ['a number of products', { count: 5 }, []],
  ['named products', { ids: codes }, ['W000003', 'W000004', 'W000005']],
])('a store gets no more than it may today: %s', async (_, request, left) => {
  let allowance = 2
  market.allowance = () => allowance
  market.dailyLimitReason = '오늘은 더 등록할 수 없습니다.'
  work = async ({ choose, result }) => {
    for (const { productId } of await choose(async () => () => undefined)) {
      result.registered.push({ productId, productName: '', originProductNo: '1' })
      allowance--
    }
  }
  const first = await registration.registerProducts(storeId, request)
  expect([first.registered.length, first.stopped, kept()]).toEqual([2, market.dailyLimitReason, left])
  await registration.startProductRegistration(storeId, request)
  const result = { registered: [], stopped: market.dailyLimitReason }
  await expect.poll(() => progress).toMatchObject({ state: 'done', result })
  expect(kept().toSorted()).toEqual('ids' in request ? codes : [])
})

test('between two products the to-dos of the store run, and nobody else registers', async () => {
  const seen: unknown[] = []
  const look = () =>
    seen.push([
      operations.centerProductOperation(storeId),
      operations.isCenterRegistering(storeId),
      clock.now(),
    ])
  const begun = clock.now()
  runTasks.mockImplementationOnce(async () => {
    look()
    await clock.sleep(SECOND)
    throw new Error('센터 응답 없음')
  })
  work = async ({ idle }) => {
    await idle(begun + MINUTE)
    look()
    await idle()
    look()
  }
  const run = register()
  await clock.advance(2 * SECOND)
  await expect(register()).rejects.toThrow('이미 진행 중입니다')
  await expect(preview()).rejects.toThrow('다른 상품 작업이 진행 중입니다.')
  await clock.advance(MINUTE)
  await run
  expect(seen).toEqual([
    [undefined, true, begun],
    ['register', true, begun + MINUTE],
    ['register', true, begun + MINUTE],
  ])
  expect(runTasks).toHaveBeenCalledTimes(2)
  expect(log).toMatchObject([{ code: 'IDLE_TASKS_FAILED', area: 'toss', storeId }])
})

test('while products are prepared, which takes hours, the store is there for its to-dos', async () => {
  const held: unknown[] = []
  const look = () =>
    held.push([operations.centerProductOperation(storeId), operations.isCenterRegistering(storeId)])
  prepareProducts.mockImplementationOnce(async (some) => {
    look()
    return some.map((productId) => preparedProduct({ productId }))
  })
  work = async ({ choose }) => {
    expect(await choose(async () => () => undefined)).toHaveLength(1)
    look()
  }
  const run = registration.registerProducts(storeId, { ids: ['W999999'] })
  await clock.advance(SECOND)
  await run
  expect(held).toEqual([
    [undefined, true],
    ['register', true],
  ])
  expect(runTasks).toHaveBeenCalledOnce()
})

test('a run gets the products back although changes that follow the supplier come without a break', async () => {
  const change = () => {
    try {
      const end = operations.beginCenterProductOperation(storeId, 'stock')
      clock.after(3 * SECOND, () => {
        end()
        change()
      })
    } catch {
      // The run has its turn.
    }
  }
  runTasks.mockImplementationOnce(async () => change())
  const after = vi.fn()
  work = ({ idle }) => idle().then(after)
  const run = register(automatic)
  await clock.advance(10 * SECOND)
  expect(after).toHaveBeenCalledOnce()
  await run
})

test('the run goes on when other work has given the products back, a deletion by a to-do included', async () => {
  let end = () => {}
  runTasks.mockImplementationOnce(async () => {
    end = operations.beginCenterProductOperation(storeId, 'delete')
  })
  const after = vi.fn()
  work = ({ idle }) => idle().then(after)
  const run = register(automatic)
  await clock.advance(MINUTE)
  expect(after).not.toHaveBeenCalled()
  end()
  await clock.advance(SECOND)
  await run
  expect(after).toHaveBeenCalledOnce()
})

test('a run waits for the change of a product that is under way, and not for the next', async () => {
  let end = operations.beginCenterProductOperation(storeId, 'stock')
  const change = () => operations.beginCenterProductOperation(storeId, 'stock')
  market.closed = () => {
    end = change()
    return undefined
  }
  const run = register(automatic)
  await clock.advance(SECOND)
  expect(progress).toBeUndefined()
  end()
  // Another one begins before the run has the products.
  await clock.advance(SECOND)
  expect(progress?.state).toBe('running')
  end()
  expect(change).toThrow('상품 등록이 진행 중이라')
  await run
  expect(progress?.state).toBe('done')
})

test('a run that is switched off while it waits takes nothing from the other work', async () => {
  let end = () => {}
  runTasks.mockImplementationOnce(async () => {
    end = operations.beginCenterProductOperation(storeId, 'delete')
  })
  work = ({ idle }) => idle()
  const run = register(automatic)
  await clock.advance(SECOND)
  settings = { ...settings, autoFillStores: {} }
  const stopped = expect(run).rejects.toThrow('자동 채우기가 꺼져 상품 등록을 중단했습니다.')
  await clock.advance(SECOND)
  await stopped
  expect(operations.centerProductOperation(storeId)).toBe('delete')
  end()
})

test('a second run is refused', async () => {
  const first = register()
  await expect(register()).rejects.toMatchObject({
    message: '이 스토어의 상품 등록이 이미 진행 중입니다.',
    cls: 'business',
  })
  await first
})
