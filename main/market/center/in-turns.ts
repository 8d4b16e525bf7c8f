import { SECOND } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'

const TURN_MS = 30 * SECOND

/**
 * Long work in an account, in turns: between two of them orders and the seller's actions have theirs. `turn` works for as
 * long as it may, and returns whether that was all.
 */
export async function inTurns(clock: Pick<Clock, 'now'>, turn: (mayGoOn: () => boolean) => Promise<boolean>) {
  let isAll = false
  while (!isAll) {
    let begun: number | undefined
    const mayGoOn = () => {
      // The work has waited for its turn until now.
      begun ??= clock.now()
      return Math.abs(clock.now() - begun) < TURN_MS
    }
    // oxlint-disable-next-line no-await-in-loop -- one turn after another
    isAll = await turn(mayGoOn)
  }
}
