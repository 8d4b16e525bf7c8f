import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, inject } from 'vitest'
import { seller } from '../stand-ins/seed'
import { Application, type LaunchOptions } from '../tools/application'
import { startStandIns, type StandIns } from '../tools/demo/stand-ins'

interface Answer<Data> {
  ok: boolean
  data?: Data
  error?: { code: string; message: string }
}

/**
 * The built application with stand-ins for all outside services, for one test file:
 *
 *     const journey = journeys()
 *     test('…', async () => {
 *       const application = await journey.signedIn()
 *       await journey.ask(application, 'stores.list()')
 *     })
 */
export function journeys() {
  let folder: string
  let standIns: StandIns
  let launched: Application[] = []

  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), 'kovela-journey-'))
    standIns = await startStandIns()
  })
  afterEach(async () => {
    await Promise.all(launched.map((application) => application.quit()))
    launched = []
    standIns.backend.site.clearFailures()
    standIns.backend.site.forgetCalls()
  })
  afterAll(async () => {
    await standIns.stop()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  })

  const newData = () => ({
    dataFolder: join(folder, `data-${randomBytes(4).toString('hex')}`),
    storeKey: randomBytes(32),
  })
  const launch = (options: Partial<LaunchOptions> = {}): Application => {
    const application = new Application({
      ...newData(),
      standIns: standIns.server.address,
      program: join(inject('builtApplication'), 'main.js'),
      arguments: ['--as-installed'],
      ...options,
    })
    launched.push(application)
    return application
  }
  /** Makes a call as the page does. */
  const ask = <Data>(application: Application, call: string) =>
    application.page<Answer<Data>>(`kovela.${call}`)

  return {
    get standIns() {
      return standIns
    },
    /** For an application that is started more than once on the same data. */
    newData,
    launch,
    ask,
    async signedIn(options?: Partial<LaunchOptions>) {
      const application = launch(options)
      const { email, password } = seller
      await ask(application, `auth.signIn(${JSON.stringify(email)}, ${JSON.stringify(password)}, true)`)
      return application
    },
  }
}
