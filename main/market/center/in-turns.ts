import { SECOND } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'

const TURN_MS = 30 * SECOND

/** Called before each part of the work. `isWanted`: somebody else waits for the account. */
export type MayGoOn = (isWanted: boolean) => boolean

/**
 * Long work in an account, in turns: between two of them orders and the seller's actions have theirs. `turn` works for as
 * long as it may, and returns whether that was all.
 */
export async function inTurns(clock: Pick<Clock, 'now'>, turn: (mayGoOn: MayGoOn) => Promise<boolean>) {
  let isAll = false
  while (!isAll) {
    let begun: number | undefined
    const mayGoOn = (isWanted: boolean) => {
      if (begun !== undefined) return !isWanted && Math.abs(clock.now() - begun) < TURN_MS
      // The work has waited for its turn until now. Each turn does something, or the work would never end.
      begun = clock.now()
      return true
    }
    isAll = await turn(mayGoOn)
  }
}
