import { WORK_PAGE } from '../../main/smartstore/hosts'
import { stores } from '../../stand-ins/seed'
import { centerSetup } from '../testing/center-setup'
import type { FigureGroup } from './figure'
import { median } from './measure'

const TURNS = 30

export const centerFigures: FigureGroup = {
  async 'center-page'() {
    const [{ storeId }] = stores
    const setup = await centerSetup({ browser: true })
    const slot = setup.accounts.slots.get(storeId)
    if (slot === undefined) throw new Error('The store has no account')

    const loaded = async () => {
      const start = performance.now()
      const page = await setup.shell.openHiddenPage(slot.partition)
      await page.load(WORK_PAGE)
      const took = performance.now() - start
      page.destroy()
      return took
    }
    /** Until the work could send its first request. */
    const ready = async () => {
      const start = performance.now()
      return setup.withCenterSession(storeId, ({ run }) => run(async () => performance.now() - start))
    }
    const [bare, whole]: [number[], number[]] = [[], []]
    for (let turn = 0; turn < TURNS; turn++) {
      // Alternating, so that other load on the machine affects both alike.
      bare.push(await loaded())
      whole.push(await ready())
    }
    await setup.close()
    return [
      { name: 'center-page-loaded', value: median(bare), unit: 'ms' },
      { name: 'center-page-ready', value: median(whole), unit: 'ms' },
      {
        name: 'center-page-ratio',
        value: median(whole) / median(bare),
        unit: 'times',
        goal: 1.5,
      },
    ]
  },
}
