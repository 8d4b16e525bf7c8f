import { openTossCenter } from '../toss/center/toss-center'
import { openTossSession } from '../toss/session'
import { openTossShop } from '../toss/shop'
import type { AppContext } from './app-context'
import type { SharedByMarkets } from './markets'
import type { Account } from './open-account'
import type { Life } from './open-life'
import type { RoomHandlers } from './room-handlers'

/** The logins of Toss Shopping, and all work in its seller center. */
export function openToss(
  { shell, clock, dataFolder, governor, ends, loginSignals }: AppContext,
  { credentialSlots, centerCredentials }: Account,
  life: Life,
  shared: SharedByMarkets,
) {
  const session = openTossSession({
    dataFolder,
    clock,
    governor,
    shell,
    saved: credentialSlots.toss,
    centerCredentials,
    loginSignalChanged: () => loginSignals.emit(),
  })
  const { accounts } = session
  const center = openTossCenter({ ...session, clock, governor, shell })
  ends.add(() => accounts.stop())
  for (const { lock } of Object.values(accounts.queues)) life.busyWhile(() => lock.isBusy())
  return { session, ...openTossShop({ ...shared, center, session }), handlers: {} satisfies RoomHandlers }
}
