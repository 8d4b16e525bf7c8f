/*
 * Picks one store whose center can be opened now and runs the self-check on its collection page,
 * as a maintenance task of the market governor. Whether a check is due comes from the diagnostics,
 * so a call that finds nothing due ends before it looks at any store.
 */
import { MINUTE } from '../../../shared/base/time'
import type { WebPage } from '../../../platform/shell'
import { logCheckUnavailable } from '../../diagnostics/center-self-check'
import type { Diagnostics } from '../../diagnostics/logger'
import type { MarketGovernor } from '../../market/market-governor'
import type { MarketSessionApi } from '../../market/market-session'
import type { CenterAccess } from '../../smartstore/center/center-access'
import { collectionPage } from '../../smartstore/collection/collector-context'

interface DailyCheckDeps {
  diagnostics: Pick<Diagnostics, 'centerCheckDue'>
  governor: Pick<MarketGovernor, 'run' | 'isLoggedOut'>
  /** The seller's stores in their order. */
  storeIds: () => readonly string[]
  smartstore: Pick<MarketSessionApi, 'slots' | 'isLoginOpen' | 'checkStatus'>
  access: Pick<CenterAccess, 'onPage'>
  selfCheck: (page: WebPage) => Promise<void>
}

const area = 'smartstore'
const LIMIT_MS = 2 * MINUTE

/** Looks at the SmartStore center once a day, unless a collection of orders has done so. */
export async function checkCenterDaily({
  diagnostics,
  governor,
  storeIds,
  smartstore,
  access,
  selfCheck,
}: DailyCheckDeps) {
  // One of the two being due is enough for a visit.
  const due = diagnostics.centerCheckDue(area, 'assets') || diagnostics.centerCheckDue(area, 'markers')
  if (!due) return
  const found = storeIds()
    .map((storeId) => ({ storeId, slot: smartstore.slots.get(storeId) }))
    .find(({ slot }) => slot !== undefined && !governor.isLoggedOut(area, slot.slotId))
  // Only the first suitable store is considered. When its login is open, the check is left for a
  // later call rather than moved to the next store.
  if (found?.slot === undefined || smartstore.isLoginOpen(found.storeId)) return
  const { storeId, slot } = found
  try {
    await governor.run(
      area,
      'maintenance',
      '센터 자체 점검',
      async () => {
        // Not known to be logged out is not the same as logged in, so the status is asked before
        // the page is opened.
        const { state } = await smartstore.checkStatus(storeId)
        if (state !== 'logged-in') return
        // Without the account's lock, because it only reads the center's files.
        const limit = { limitMs: LIMIT_MS, tooLong: '센터 자체 점검 시간 초과 (2분)' }
        await access.onPage(slot, collectionPage(), limit, selfCheck)
      },
      { needs: { kind: 'naver-center', slot: slot.slotId } },
    )
  } catch (error) {
    // Failures of the task and of the page both end here, so they don't reach the caller.
    logCheckUnavailable(error)
  }
}
