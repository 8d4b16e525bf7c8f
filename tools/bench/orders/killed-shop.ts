import { randomBytes } from 'node:crypto'
import { closeSync, openSync } from 'node:fs'
import { join } from 'node:path'
import { hanaNaver, seller, stores } from '../../../stand-ins/seed'
import { Application } from '../../application'
import { ask } from '../../demo/ask'
import { logInAtCenter } from '../../demo/center-login'
import { type StandIns, startStandIns } from '../../demo/stand-ins'
import { inFolder } from '../measure'

const [living] = stores

interface KilledShop {
  standIns: StandIns
  application: Application
  /** Ends the application as a crash would, and starts it again on what it has left. */
  kill: () => Promise<void>
}

/** The application with a seller who has logged in, to see what it makes of its own crashes. */
export const inKilledShop = <Result>(work: (shop: KilledShop) => Promise<Result>): Promise<Result> =>
  inFolder(async (folder) => {
    const standIns = await startStandIns()
    // Made once for all starts, so a restarted application gets the same key as the killed one.
    const storeKey = randomBytes(32)
    const output = openSync(join(folder, 'application.log'), 'a')
    const start = async () => {
      const application = new Application({
        dataFolder: join(folder, 'data'),
        standIns: standIns.server.address,
        storeKey,
        arguments: ['--as-installed'],
        output,
      })
      await application.waitFor('page-shown')
      return application
    }
    const shop: KilledShop = {
      standIns,
      application: await start(),
      // Replaces shop.application, so callers must read it from the shop again after each kill. It
      // resolves only when the new page is shown and the session has been restored.
      async kill() {
        await shop.application.kill()
        shop.application = await start()
        await ask(shop.application, 'auth.restore()')
      },
    }
    try {
      await ask(shop.application, `auth.signIn('${seller.email}', '${seller.password}', true)`)
      await logInAtCenter(shop.application, living, hanaNaver.commerceId, hanaNaver.password)
      return await work(shop)
    } finally {
      // Quits the latest application, not the first, before its log and the servers it talks to go
      // away.
      await shop.application.quit()
      closeSync(output)
      await standIns.stop()
    }
  })
