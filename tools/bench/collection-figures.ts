import { systemClock } from '../../main/base/clock'
import { noProductNumbers } from '../../main/market/market-orders'
import { governor } from '../../main/market/market-governor'
import { SmartstoreOrders } from '../../main/smartstore/collection/store-collection'
import { stores } from '../../stand-ins/seed'
import { centerSetup, collectorStore } from '../center-setup'
import type { FigureGroup } from './figure'
import { timed } from './measure'

/** The usual distance between two requests, without its chance. */
const GAP_MS = 1000
const LIMIT = { gapMs: [GAP_MS, GAP_MS], perMinute: 60_000 / GAP_MS } as const

export const collectionFigures: FigureGroup = {
  async collection() {
    const setup = await centerSetup()
    try {
      const smartstore = new SmartstoreOrders({
        clock: systemClock,
        session: setup.session,
        center: setup.access,
        selfCheck: async () => {},
        productNumbers: noProductNumbers,
      })
      const collect = async () => {
        setup.center.forgetCalls()
        await smartstore.collectSlotStores([collectorStore(stores[0])], {
          signal: new AbortController().signal,
          started() {},
          finished({ store: { state, message } }) {
            if (state !== 'ok') throw new Error(`${state}: ${message}`)
          },
        })
      }
      // Also starts the browser, and shows how long the center itself takes.
      await collect()
      governor.configure({ pace: { smartstore: LIMIT } })
      await governor.pace('smartstore')
      const took = await timed(collect)
      // Each request keeps its distance from the one before, the first one too; the page's own scripts do not.
      const paced = setup.center.calls().filter(({ path }) => !path.endsWith('.js'))
      const needed = paced.length * GAP_MS
      return [
        { name: 'collection-of-one-store', value: took / 1000, unit: 's' },
        {
          name: 'collection-beyond-pacing',
          value: (took / needed - 1) * 100,
          unit: '%',
          goal: 'under 5',
        },
      ]
    } finally {
      await setup.close()
    }
  },
}
