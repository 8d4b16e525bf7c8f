import { systemClock } from '../../main/base/clock'
import { MarketGovernor } from '../../main/market/traffic/market-governor'
import type { FigureGroup } from './figure'
import { medianOf, timed } from './measure'

const ALONE = 10_000
const QUEUED = 10_000

const newGovernor = () => new MarketGovernor({ clock: systemClock, random: Math.random, log: () => {} })

export const marketFigures: FigureGroup = {
  async governor() {
    const work = async () => {}
    const alone = async (governor: MarketGovernor) => {
      for (let job = 0; job < ALONE; job++) {
        await governor.run('toss', 'order', 'bench', work)
      }
    }
    const queued = async (governor: MarketGovernor) => {
      const order: number[] = []
      const jobs = Array.from({ length: QUEUED }, (_, job) =>
        governor.run('toss', 'order', 'bench', async () => void order.push(job)),
      )
      await Promise.all(jobs)
      if (order.some((job, place) => job !== place)) throw new Error('The jobs ran out of order')
    }
    return [
      {
        name: 'governor-per-job',
        value: (await medianOf(5, () => timed(() => alone(newGovernor())))) / ALONE,
        unit: 'ms',
        goal: 0.2,
      },
      {
        name: 'governor-10000-queued',
        value: await medianOf(5, () => timed(() => queued(newGovernor()))),
        unit: 'ms',
        goal: 1000,
      },
    ]
  },
}
