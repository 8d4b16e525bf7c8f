import { statSync } from 'node:fs'
import { join } from 'node:path'
import { seller } from '../../stand-ins/seed'
import { Application } from '../application'
import { ask } from '../demo/ask'
import { logInAtCenter } from '../demo/center-login'
import { type StandIns, startStandIns } from '../demo/stand-ins'
import type { Figure } from './figure'
import { inFolder } from './measure'

const MEGABYTE = 1024 * 1024

interface ExportOptions {
  store: { storeId: string; title: string }
  /** The account at the marketplace. */
  login: string
  password: string
  /** Gives the store its products. */
  fill: (standIns: StandIns) => unknown
  /** When the application has begun to download the list of products. */
  downloadedAt: (standIns: StandIns) => number | undefined
  goals: { ms: number; megabytes: number }
}

/** Lets the application read all products of a large store from the file that its marketplace writes. */
export const exportFigures = (name: string, options: ExportOptions): Promise<Figure[]> =>
  inFolder(async (folder) => {
    const { store, login, password, fill, downloadedAt, goals } = options
    const standIns = await startStandIns()
    fill(standIns)
    const application = new Application({
      dataFolder: join(folder, 'data'),
      standIns: standIns.server.address,
      arguments: ['--as-installed'],
    })
    try {
      await application.waitFor('page-shown')
      const account = [seller.email, seller.password].map((text) => JSON.stringify(text)).join()
      await ask(application, `auth.signIn(${account}, true)`)
      await logInAtCenter(application, store, login, password)
      const [before] = await application.ask('processes')
      await application.ask('main.busy')
      await application.ask('work.run', { name: 'product catalog' })
      const busy = await application.ask('main.busy')
      const [after] = await application.ask('processes')
      const written = statSync(join(folder, 'data', 'product-catalog', `${store.storeId}.json`)).mtimeMs
      return [
        {
          name: `${name}-read`,
          value: written - (downloadedAt(standIns) ?? Number.NaN),
          unit: 'ms',
          goal: goals.ms,
        },
        { name: `${name}-longest-task`, value: busy, unit: 'ms', goal: 50 },
        {
          name: `${name}-memory`,
          value: ((after?.memory ?? 0) - (before?.memory ?? 0)) / MEGABYTE,
          unit: 'MB',
          goal: goals.megabytes,
        },
      ]
    } finally {
      await application.quit()
      await standIns.stop()
    }
  })
