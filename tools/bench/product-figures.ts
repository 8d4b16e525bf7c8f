import { statSync } from 'node:fs'
import { join } from 'node:path'
import { planDeletion } from '../../main/products/deletion/plan'
import type { DeleteProductRow } from '../../main/market/products/deletion'
import { hanaNaver, seller, stores } from '../../stand-ins/seed'
import { Application } from '../application'
import { ask } from '../demo/ask'
import { logInAtCenter } from '../demo/center-login'
import { startStandIns } from '../demo/stand-ins'
import type { FigureGroup } from './figure'
import { inFolder, medianOf, timed } from './measure'

const PRODUCTS = 50_000
const MEGABYTE = 1024 * 1024

/** All have sold but the thousand newest, so that a plan must look at every one. */
const largeStore = Array.from(
  { length: PRODUCTS },
  (_, age): DeleteProductRow => ({
    id: String(9_000_000 - age),
    channelNos: [String(10_000_000_000 - age)],
    name: '상품',
    status: 'SALE',
    accountId: 'shop',
    registeredAt: PRODUCTS - age,
    saleCount: null,
    subscription: false,
  }),
)

export const productFigures: FigureGroup = {
  'product-export': () =>
    inFolder(async (folder) => {
      const [living] = stores
      const standIns = await startStandIns()
      standIns.smartstore.products.addMany(living.naverAccountId, PRODUCTS)
      const application = new Application({
        dataFolder: join(folder, 'data'),
        standIns: standIns.server.address,
        arguments: ['--as-installed'],
      })
      try {
        await application.waitFor('page-shown')
        const account = [seller.email, seller.password].map((text) => JSON.stringify(text)).join()
        await ask(application, `auth.signIn(${account}, true)`)
        await logInAtCenter(application, living, hanaNaver.commerceId, hanaNaver.password)
        await application.ask('main.busy')
        const [before] = await application.ask('processes')
        await application.ask('work.run', { name: 'product catalog' })
        const busy = await application.ask('main.busy')
        const [after] = await application.ask('processes')
        const download = standIns.smartstore.center
          .calls('POST /api/v2/products/async-download/download')
          .find(({ who }) => who.channel === living.naverAccountId)
        const written = statSync(join(folder, 'data', 'product-catalog', `${living.storeId}.json`)).mtimeMs
        return [
          {
            name: 'product-export-read',
            value: written - (download?.time ?? Number.NaN),
            unit: 'ms',
            goal: 'under 5000',
          },
          { name: 'product-export-longest-task', value: busy, unit: 'ms', goal: 'under 50' },
          {
            name: 'product-export-memory',
            value: ((after?.memory ?? 0) - (before?.memory ?? 0)) / MEGABYTE,
            unit: 'MB',
            goal: 'under 400',
          },
        ]
      } finally {
        await application.quit()
        await standIns.stop()
      }
    }),

  async 'deletion-plan'() {
    const sold = largeStore.slice(1000).flatMap(({ channelNos }) => channelNos)
    const history = { products: new Map(sold.map((number) => [number, 1])), coveredFrom: 0 }
    const plan = () =>
      planDeletion({
        port: {
          products: async (_statuses, page, size) => ({
            total: PRODUCTS,
            rows: largeStore.slice(page * size, (page + 1) * size),
          }),
        },
        request: { count: 1000, order: 'oldest' },
        accountId: 'shop',
        history,
        popular: new Set(),
      })
    const { candidates, scanned } = await plan()
    if (candidates.length !== 1000 || scanned !== PRODUCTS) throw new Error(`${scanned} were looked at`)
    return [
      {
        name: 'deletion-planned',
        value: await medianOf(5, () => timed(plan)),
        unit: 'ms',
        goal: 'under 500',
      },
    ]
  },
}
