import { systemClock } from '../../../main/base/clock'
import { noProductNumbers } from '../../../main/market/orders/market-orders'
import { SmartstoreOrders } from '../../../main/smartstore/collection/store-collection'
import { stores } from '../../../stand-ins/seed'
import { centerSetup, collectorStore } from '../../testing/center-setup'
import type { FigureGroup } from '../figure'
import { timed } from '../measure'

/** The time between two requests; fixed here, random in use. */
const GAP_MS = 1000
const LIMIT = { gapMs: [GAP_MS, GAP_MS], perMinute: 60_000 / GAP_MS } as const

export const collectionFigures: FigureGroup = {
  async collection() {
    const setup = await centerSetup({ browser: true })
    const { governor } = setup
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
        const run = { signal: new AbortController().signal, started() {} }
        const { store } = await smartstore.collect(collectorStore(stores[0]), run)
        if (store.state !== 'ok') throw new Error(`${store.state}: ${store.message}`)
      }
      // The first collection also starts the browser, so it is not measured.
      await collect()
      governor.configure({ pace: { smartstore: LIMIT } })
      // The center's page sends many requests of its own, which share the queue and must give way.
      setup.pages.ownRequests = 25
      await governor.pace('smartstore')
      const took = await timed(collect)
      // Every request waits its turn, the first one too. Only the scripts that the page loads are not paced.
      const paced = setup.center
        .calls()
        .filter(({ path }) => !path.endsWith('.js') && !path.startsWith('/o/v3/page-data/'))
      const needed = paced.length * GAP_MS
      return [
        { name: 'collection-of-one-store', value: took / 1000, unit: 's' },
        {
          name: 'collection-beyond-pacing',
          value: (took / needed - 1) * 100,
          unit: '%',
          goal: 5,
        },
      ]
    } finally {
      await setup.close()
    }
  },
}
