import { type Clock, systemClock } from '../../base/clock'
import { diag } from '../../diagnostics/diag'
import { MarketGovernor } from './market-governor'

const UNPACED = { gapMs: [0, 0], perMinute: 60_000_000 } as const

/** For tests and measurements: a governor whose requests wait for nothing. */
export function unpacedGovernor(clock: Clock = systemClock): MarketGovernor {
  const governor = new MarketGovernor({ clock, random: Math.random, log: (entry) => diag.log(entry) })
  governor.configure({ pace: { smartstore: UNPACED, toss: UNPACED, st11: UNPACED }, unitPause: [0, 0] })
  return governor
}
