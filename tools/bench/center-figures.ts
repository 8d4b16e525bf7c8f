import { getOrderCollectorContext } from '../../main/smartstore/collection/collector-context'
import { stores } from '../../stand-ins/seed'
import { centerGround } from '../center-ground'
import type { FigureGroup } from './figure'
import { median } from './measure'

const TURNS = 30

export const centerFigures: FigureGroup = {
  async 'center-page'() {
    const [{ storeId }] = stores
    const ground = await centerGround()
    const { pageUrl } = await getOrderCollectorContext(storeId)
    const slot = ground.accounts.sessions.get(storeId)
    if (slot === undefined) throw new Error('The store has no account')

    const loaded = async () => {
      const start = performance.now()
      const page = await ground.shell.openHiddenPage(slot.partition)
      await page.load(pageUrl)
      const took = performance.now() - start
      page.destroy()
      return took
    }
    /** To the moment in which the work could send its first call. */
    const ready = async () => {
      const start = performance.now()
      return ground.withCenterSession(storeId, ({ run }) => run(async () => performance.now() - start))
    }
    const [bare, whole]: [number[], number[]] = [[], []]
    for (let turn = 0; turn < TURNS; turn++) {
      // In turn, so that both meet the same machine.
      // oxlint-disable-next-line no-await-in-loop
      bare.push(await loaded())
      // oxlint-disable-next-line no-await-in-loop
      whole.push(await ready())
    }
    await ground.close()
    return [
      { name: 'center-page-loaded', value: median(bare), unit: 'ms' },
      { name: 'center-page-ready', value: median(whole), unit: 'ms' },
      {
        name: 'center-page-ratio',
        value: median(whole) / median(bare),
        unit: 'times',
        goal: 'under 1.5',
      },
    ]
  },
}
