/*
 * Picks one store whose account can be used and looks at the center through its page, if a check
 * is due. Failures while finding the store or doing the work are logged and not thrown, so a
 * caller doesn't have to handle them.
 */
import { MINUTE } from '../../../shared/base/time'
import type { WebPage } from '../../../platform/shell'
import type { CollectorStore } from '../../../shared/stores/store-record'
import { logCheckUnavailable } from '../../diagnostics/center-self-check'
import type { Diagnostics } from '../../diagnostics/logger'
import { LoginStatusError } from '../../market/center/center-work'
import type { MarketGovernor } from '../../market/traffic/market-governor'
import type { MarketSessionApi } from '../../market/market-session'
import type { SmartstoreCenter } from './smartstore-center'

interface DailyCheckDeps {
  diagnostics: Pick<Diagnostics, 'centerCheckDue'>
  governor: Pick<MarketGovernor, 'isLoggedOut'>
  /** The seller's stores in their order. */
  listStores: () => Promise<readonly CollectorStore[]>
  smartstore: Pick<MarketSessionApi, 'slots' | 'isLoginOpen'>
  center: Pick<SmartstoreCenter, 'work'>
  selfCheck: (page: WebPage) => Promise<void>
}

const area = 'smartstore'
const JOB = {
  label: '센터 자체 점검',
  priority: 'maintenance',
  limitMs: 2 * MINUTE,
  tooLong: '센터 자체 점검 시간 초과 (2분)',
} as const

/** Looks at the SmartStore center once a day, unless a collection of orders has done so. */
export async function checkCenterDaily({
  diagnostics,
  governor,
  listStores,
  smartstore,
  center,
  selfCheck,
}: DailyCheckDeps) {
  // One of the two being due is enough, as a single look follows either way.
  const due = diagnostics.centerCheckDue(area, 'assets') || diagnostics.centerCheckDue(area, 'markers')
  if (!due) return
  try {
    // Takes the first match in the seller's order. A store without a slot or with a logged-out
    // account is passed over.
    const store = (await listStores()).find(({ storeId }) => {
      const slot = smartstore.slots.get(storeId)
      return slot !== undefined && !governor.isLoggedOut(area, slot.slotId)
    })
    // An open login window ends this attempt. The next store is not tried instead.
    if (store === undefined || smartstore.isLoginOpen(store.storeId)) return
    await center.work(store, JOB, ({ page }) => selfCheck(page))
  } catch (error) {
    // A login that has ended says nothing about the center.
    if (!(error instanceof LoginStatusError)) logCheckUnavailable(error)
  }
}
