/*
 * Drives CatalogUpkeep through single ticks at chosen times and looks at which stores it builds,
 * checks or passes over. `setup` gives it a fake clock, a recorded log and a catalog made of two
 * mocks, and hands the tests a `state` that they change between ticks or during one. The mocks
 * never renew the time of a store's last check, so a store that was due is due again at the next
 * tick, unless a failure has given it a rest. The order of the mocks' calls is therefore the order
 * of turns.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { HOUR } from '../../../shared/base/time'
import type { Store } from '../../../shared/stores/store-record'
import { CodedError } from '../../base/errors'
import { fakeClock } from '../../base/fake-clock'
import { configureDiagnostics } from '../../diagnostics/diag'
import { recordedLog } from '../../diagnostics/recorded-log'
import { CatalogUpkeep, inNightWindow } from './catalog-upkeep'

afterEach(() => configureDiagnostics())

/**
 * Both are local times, because `inNightWindow` reads the local hour: noon lies outside the
 * window, and three is its first hour.
 */
const NOON = new Date(2026, 0, 10, 12).getTime()
const NIGHT = new Date(2026, 0, 10, 3).getTime()
const change = { added: 1, removed: 0, total: 5 }

/** `ages`: how many hours ago the catalog of each store was checked; undefined for none. */
function setup(ages: Record<string, number | undefined>, now = NOON) {
  const clock = fakeClock(now)
  const log = recordedLog()
  const times = new Map(
    Object.entries(ages).map(([id, age]) => [id, age === undefined ? age : now - age * HOUR]),
  )
  const build = vi.fn(async () => change)
  const reconcile = vi.fn(async () => change)
  const elsewhere = new Map<string, number>()
  const state = { owner: true, elsewhere, busy: new Set<string>(), loggedOut: new Set<string>() }
  const upkeep = new CatalogUpkeep({
    clock,
    catalog: {
      isBuilt: (storeId) => times.get(storeId) !== undefined,
      reconciledAt: (storeId) => times.get(storeId),
      count: () => 5,
      build,
      reconcile,
    },
    stores: async () =>
      Object.keys(ages).map((storeId) => {
        // Stores without the prefix all share one marketplace, so they compete for a single turn
        // in each tick.
        const marketplaceType = storeId.startsWith('toss') ? 'toss' : undefined
        // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- nothing else of a store is read
        return { storeId, marketplaceType } as Store
      }),
    automationOwner: () => state.owner,
    busy: (storeId) => state.busy.has(storeId),
    isLoggedIn: async (storeId) => !state.loggedOut.has(storeId),
    registeredElsewhereAt: (storeId) => elsewhere.get(storeId),
  })
  const codes = () => log.map(({ code, storeId }) => `${code} ${storeId}`)
  return { upkeep, clock, state, build, reconcile, log, codes }
}

const readStores = (work: { mock: { calls: unknown[][] } }) => work.mock.calls.map(([storeId]) => storeId)

// At night 18 hours are enough, at other hours it takes 30, and the limit itself already counts as
// due. A check that lies 1000 hours in the future gives a negative age, which is due at once
// instead of after 1000 hours.
test.each([
  [NIGHT, 18, true],
  [NIGHT, 17.9, false],
  [NOON, 30, true],
  [NOON, 29, false],
  // From before the clock was set back.
  [NOON, -1000, true],
])('a catalog is checked when it is old enough for the hour: %i %d', async (now, age, due) => {
  const { upkeep, reconcile } = setup({ shop: age }, now)
  await upkeep.tick()
  expect(reconcile).toHaveBeenCalledTimes(due ? 1 : 0)
})

test('what another computer may have registered is looked for soon after it had the work', async () => {
  const { upkeep, reconcile, clock } = setup({ old: 4, toss: 2 })
  // Nobody could say for a while who has it.
  for (const [on, forNow] of [[true], [false, true], [true]] as const) upkeep.automatic(on, forNow ?? false)
  // The middle call said only that nobody knows, so the work was never given away, and 30 hours
  // still apply to both stores.
  await upkeep.tick()
  expect(readStores(reconcile)).toEqual([])
  upkeep.automatic(false, false)
  upkeep.automatic(true, false)
  // Now the work was elsewhere until this moment. Both checks are older than that, so three hours
  // are enough: 4 is due, 2 becomes due one hour later.
  await upkeep.tick()
  expect(readStores(reconcile)).toEqual(['old'])
  await clock.advance(HOUR)
  await upkeep.tick()
  // `old` is still due and is checked again as well, so this does not compare the whole list.
  expect(readStores(reconcile)).toContain('toss')
})

test('what was seen to be registered elsewhere is looked for soon', async () => {
  const { upkeep, reconcile, state, clock } = setup({ old: 4, young: 2, since: 4 })
  for (const storeId of ['old', 'young']) state.elsewhere.set(storeId, clock.now())
  // Seen five hours ago, before the check four hours ago. That check came later, so the usual age
  // applies and not the three hours.
  state.elsewhere.set('since', clock.now() - 5 * HOUR)
  await upkeep.tick()
  expect(readStores(reconcile)).toEqual(['old'])
})

test('missing catalogs are all built, but only one store of each marketplace is checked', async () => {
  const { upkeep, build, reconcile, codes, log } = setup({
    a: undefined,
    b: undefined,
    c: 31,
    d: 31,
    toss: 31,
  })
  await upkeep.tick()
  expect(readStores(build)).toEqual(['a', 'b'])
  // `a` and `b` have no time of a check even after the build, so they are not due. `c` takes the
  // turn that `d` would have had, and the toss store has one of its own.
  expect(readStores(reconcile)).toEqual(['c', 'toss'])
  expect(codes().filter((line) => line.endsWith(' c'))).toEqual([
    'CATALOG_STATUS c',
    'CATALOG_RECONCILE_STARTED c',
    'CATALOG_RECONCILED c',
  ])
  expect(log.at(-1)).toMatchObject({
    area: 'toss',
    message: '상품 목록 점검: 추가 1개 · 제거 0개 · 전체 5개',
  })
})

test('a store that is busy or logged out waits, and leaves its turn to the next one', async () => {
  const { upkeep, state, reconcile, codes, clock } = setup({ a: 31, b: 31, c: 31 })
  state.busy.add('a')
  state.loggedOut.add('b')
  await upkeep.tick()
  await upkeep.tick()
  // A store that is blocked does not use up the turn of its marketplace, so `c` gets it in both
  // ticks.
  expect(readStores(reconcile)).toEqual(['c', 'c'])
  const deferred = () => codes().filter((line) => line.startsWith('CATALOG_RECONCILE_DEFERRED'))
  // Two ticks, but one line for each store: a deferral is logged again only after six hours.
  expect(deferred()).toEqual(['CATALOG_RECONCILE_DEFERRED a', 'CATALOG_RECONCILE_DEFERRED b'])
  await clock.advance(6 * HOUR)
  await upkeep.tick()
  expect(deferred()).toHaveLength(4)
})

test('a check that has failed waits six hours, a build only for the next time', async () => {
  const { upkeep, build, reconcile, clock, log } = setup({ a: undefined, b: 31 })
  build.mockRejectedValue(new Error('HTTP 500'))
  reconcile.mockRejectedValue(new Error('HTTP 500'))
  await upkeep.tick()
  await clock.advance(6 * HOUR - 1)
  await upkeep.tick()
  // One millisecond is left of the rest. The failed build has set a rest too, but `#buildMissing`
  // doesn't look at it and tries again at each tick.
  expect([build, reconcile].map((work) => work.mock.calls.length)).toEqual([2, 1])
  await clock.advance(1)
  await upkeep.tick()
  expect(reconcile).toHaveBeenCalledTimes(2)
  expect(log).toContainEqual(
    expect.objectContaining({ message: '상품 목록을 점검하지 못했습니다(예전 목록 유지): HTTP 500' }),
  )
})

test('a check for which the center had no time soon comes again, after that of another store', async () => {
  const { upkeep, reconcile, clock } = setup({ a: 31, b: 31 })
  // Leads to a rest of one hour instead of six. `a` has used the turn of the first tick all the
  // same, so `b` follows only in the second.
  reconcile.mockRejectedValueOnce(new CodedError('MARKET_COOLDOWN', ''))
  await upkeep.tick()
  await upkeep.tick()
  await clock.advance(HOUR)
  await upkeep.tick()
  expect(readStores(reconcile)).toEqual(['a', 'b', 'a'])
})

test('nothing more is read once another computer has taken over', async () => {
  const { upkeep, state, build, reconcile } = setup({ a: undefined, b: undefined, c: 31 })
  // Ownership is asked for before each store. The build of `a` still ends, `b` is not begun, and
  // the tick stops before the checks.
  build.mockImplementation(async () => {
    state.owner = false
    return change
  })
  await upkeep.tick()
  expect(readStores(build)).toEqual(['a'])
  expect(reconcile).not.toHaveBeenCalled()
})

test('the night ends at six', () => {
  const at = (hour: number) => inNightWindow(new Date(2026, 0, 10, hour).getTime())
  expect([2, 3, 5, 6].map(at)).toEqual([false, true, true, false])
})
