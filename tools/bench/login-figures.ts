import { join } from 'node:path'
import { processTree } from '../../main/app/development/process-tree'
import { systemClock } from '../../main/base/clock'
import { filesIn } from '../../main/base/state-file'
import { unpacedGovernor } from '../../main/market/traffic/unpaced-governor'
import { NaverAccounts } from '../../main/smartstore/accounts/naver-accounts'
import { testProcess } from '../../platform/chromium/test-process'
import { testShell } from '../../platform/chromium/test-shell'
import { startFakeServer } from '../../stand-ins/server'
import { hanaNaver } from '../../stand-ins/seed'
import { standInSmartstore } from '../../stand-ins/smartstore'
import type { FigureGroup } from './figure'
import { inFolder, median, timed } from './measure'

const SLOTS = 12
/** A browser session without a request for this long gives its memory back. */
const IDLE_MS = 5000
/** The requests of a login check that succeeds. */
const PATHS = ['/api/login/init', '/api/v1/sellers/auths/front-access-control', '/api/login/channels']

const settle = () => systemClock.sleep(2 * IDLE_MS)

/** Memory of the browser, in MB. */
const browserMemory = () =>
  processTree(process.pid)
    .slice(1)
    .reduce((sum, { memory }) => sum + memory / 1024 / 1024, 0)

export const loginFigures: FigureGroup = {
  'login-check': () =>
    inFolder(async (dataFolder) => {
      const { sites, logIn, center } = standInSmartstore()
      const server = await startFakeServer(sites)
      const browser = testProcess(join(dataFolder, 'browser'), server.address)
      const shell = testShell({ dataFolder, browser, idleMs: IDLE_MS })

      const addLogin = async (place: number) => {
        const accounts = new NaverAccounts({
          dataFolder,
          // A folder for each: in one registry several logins of the same account would become one.
          file: filesIn(join(dataFolder, `login-${place}`)),
          clock: systemClock,
          governor: unpacedGovernor(),
          shell,
          loginEnded: async () => {},
        })
        const slot = accounts.slots.create()
        const { session } = accounts.ensurePartition(slot)
        const cookie = { hostOnly: false, path: '/', secure: true, httpOnly: true }
        await session.cookies.set({ ...logIn(hanaNaver.naverId), ...cookie })
        const check = async () => {
          const took = await timed(() => accounts.checkSlot(slot, { force: true }))
          if (accounts.accountChannels(slot).length === 0) throw new Error('The login was not found')
          return took
        }
        const ask = async () => {
          for (const path of PATHS) await session.fetch(`https://${center.host}${path}`)
        }
        return { check, requests: () => timed(ask) }
      }
      const logins = await Promise.all(Array.from({ length: SLOTS }, (_, place) => addLogin(place)))
      // The browser's memory grows once with its first requests, and stays so.
      await Promise.all(logins.map(({ requests }) => requests()))
      await settle()
      const before = browserMemory()

      const [atRest, open]: [number[], number[]] = [[], []]
      for (const { check, requests } of logins) {
        const [first, alone, second] = [await check(), await requests(), await check()]
        atRest.push(first - alone)
        open.push(second - alone)
      }
      await settle()
      const after = browserMemory()
      await shell.close()
      await server.stop()
      return [
        { name: 'login-check-at-rest', value: median(atRest), unit: 'ms', goal: 300 },
        { name: 'login-check-open', value: median(open), unit: 'ms', goal: 20 },
        { name: 'login-memory-at-rest', value: (after - before) / SLOTS, unit: 'MB', goal: 0.5 },
      ]
    }),
}
