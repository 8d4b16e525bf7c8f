import { afterEach, expect, test } from 'vitest'
import type { WebPage } from '../../../platform/shell'
import { fakeClock } from '../../base/fake-clock'
import { configureDiagnostics } from '../../diagnostics/diag'
import { recordedLog } from '../../diagnostics/recorded-log'
import { MarketGovernor } from '../../market/traffic/market-governor'
import { CenterPage } from './center-page'
import { checkCenterDaily } from './daily-check'

afterEach(() => configureDiagnostics())

interface Options {
  due?: boolean
  loginOpen?: boolean
  failure?: Error
}

/** Three stores: one without a login, one whose account is logged out, one that works. */
function seller({ due = true, loginOpen = false, failure }: Options = {}) {
  const checked: string[] = []
  // `none` is missing here, so its slot is undefined.
  const slots = new Map(['out', 'in'].map((slotId) => [slotId, { slotId, partition: `persist:${slotId}` }]))
  const governor = new MarketGovernor({ clock: fakeClock(), random: () => 0, log: () => {} })
  governor.markLoggedOut('smartstore', 'out')
  const run = () =>
    checkCenterDaily({
      diagnostics: { centerCheckDue: (_area, kind) => due && kind === 'markers' },
      governor,
      // The store that works comes last, so the check has to pass over the two others to reach it.
      listStores: async () =>
        ['none', 'out', 'in'].map((storeId) => ({ storeId, title: storeId, marketplaceType: 'naver' })),
      smartstore: {
        slots: { get: (storeId) => slots.get(storeId), stores: () => [], prefer() {} },
        isLoginOpen: () => loginOpen,
      },
      center: {
        async work(store, _job, task) {
          // The check must hand over the record that it has already found. An id would throw here,
          // leave `checked` empty and so fail the first case.
          if (typeof store === 'string') throw new Error('It is looked up once more')
          checked.push(store.storeId)
          // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- nobody looks at it
          const page = {} as WebPage
          const own = new CenterPage({
            governor,
            store,
            page,
            isSameSession: () => true,
            merchantNos: new Map(),
            choice: { isSeen: true },
            worksFor: async () => undefined,
          })
          return task(own, store)
        },
      },
      selfCheck: async () => {
        // Thrown inside the work, the way a failing look at the page would arrive.
        if (failure) throw failure
      },
    })
  return { run, checked }
}

test.each([
  ['a due check', {}, ['in']],
  ['none that is due', { due: false }, []],
  ['an open login window', { loginOpen: true }, []],
])('once a day, with %s', async (_, options, expected) => {
  const { run, checked } = seller(options)
  await run()
  expect(checked).toEqual(expected)
})

// `run` resolves despite the failure, and exactly one entry is logged.
test('a center that cannot be looked at is told in the log', async () => {
  const log = recordedLog()
  await seller({ failure: new Error('fetch failed') }).run()
  expect(log).toEqual([expect.objectContaining({ code: 'CHECK_UNAVAILABLE', cls: 'network' })])
})
