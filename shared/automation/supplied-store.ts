import { MINUTE } from '../base/time'
import type { OwnerclanSyncState, StoreCollection } from '../orders/snapshot'
import type { Store } from '../stores/store-record'
import { supportsOrderProcessing } from '../stores/store-switches'
import { isOurs, marketOf } from '../stores/stores'

/** What we know of the supplier's orders must not be older when something is done by itself. */
const OLDEST_SYNC = 75 * MINUTE

/** Whether automations may work on the store's orders at all. */
export const isServed = (store: Store): boolean =>
  isOurs(store) && supportsOrderProcessing({ marketplaceType: marketOf(store) })

export const hasSupplierAccount = ({ ownerclanUserName, ownerclanPassword }: Store): boolean =>
  Boolean(ownerclanUserName?.trim() && ownerclanPassword)

/** Whether all of the store's purchases were read, and lately. */
export function isSyncFresh(sync: OwnerclanSyncState | undefined, now: number): boolean {
  const age = now - (sync?.fetchedAt ?? Number.NaN)
  return sync?.state === 'ok' && !sync.truncated && age >= 0 && age <= OLDEST_SYNC
}

/** The same, and since its orders were read. In between one may have been bought or sent. */
export const isSyncedSince = (
  { ownerclan, collectedAt = 0 }: Pick<StoreCollection, 'ownerclan' | 'collectedAt'>,
  now: number,
): boolean => isSyncFresh(ownerclan, now) && (ownerclan?.fetchedAt ?? 0) >= collectedAt
