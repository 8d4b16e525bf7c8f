/*
 * Sends waiting diagnostic reports again and, when somebody is signed in and a check is due, has
 * the center looked at through one of the stores. The two parts don't depend on each other: the
 * reports are started and not waited for, while the returned promise covers the center check. That
 * check goes through the governor and then the page access.
 */
import { MINUTE } from '../../../shared/base/time'
import type { WebPage } from '../../../platform/shell'
import { logCheckUnavailable } from '../../diagnostics/center-self-check'
import type { Diagnostics } from '../../diagnostics/logger'
import type { MarketGovernor } from '../../market/market-governor'
import type { MarketSessionApi } from '../../market/market-session'
import type { CenterAccess } from '../../smartstore/center/center-access'
import { collectionPage } from '../../smartstore/collection/collector-context'
import type { Services } from '../services'

interface MaintenanceDeps {
  signedIn: () => boolean
  services: Pick<Services, 'diagnosticReporter'>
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

/**
 * What is due once a day: reports that could not be sent, and a look at the SmartStore center, unless a collection of
 * orders has had one.
 */
export async function maintain({ signedIn, services, diagnostics, ...deps }: MaintenanceDeps) {
  // Stands before the sign-in check, so reports are retried while nobody is signed in as well. The
  // service may be absent, and a failed retry is dropped without a log entry.
  services.diagnosticReporter?.retry().catch(() => {})
  if (!signedIn()) return
  const due = diagnostics.centerCheckDue(area, 'assets') || diagnostics.centerCheckDue(area, 'markers')
  if (due) await checkCenter(deps)
}

async function checkCenter({
  governor,
  storeIds,
  smartstore,
  access,
  selfCheck,
}: Omit<MaintenanceDeps, 'signedIn' | 'services' | 'diagnostics'>) {
  // Stores without a slot and those the governor knows to be logged out are passed over; the
  // seller's order decides among the rest.
  const found = storeIds()
    .map((storeId) => ({ storeId, slot: smartstore.slots.get(storeId) }))
    .find(({ slot }) => slot !== undefined && !governor.isLoggedOut(area, slot.slotId))
  // An open login on the chosen store ends the whole check, even if another store could have
  // served.
  if (found?.slot === undefined || smartstore.isLoginOpen(found.storeId)) return
  const { storeId, slot } = found
  try {
    await governor.run(
      area,
      'maintenance',
      '센터 자체 점검',
      async () => {
        // The governor's knowledge only rules stores out. Any state but 'logged-in' ends the task
        // quietly, without a failure in the log.
        const { state } = await smartstore.checkStatus(storeId)
        if (state !== 'logged-in') return
        // It only reads the center's files: the account's lock stays free for others.
        const limit = { limitMs: LIMIT_MS, tooLong: '센터 자체 점검 시간 초과 (2분)' }
        await access.onPage(slot, collectionPage(), limit, selfCheck)
      },
      { needs: { kind: 'naver-center', slot: slot.slotId } },
    )
  } catch (error) {
    // Catches what the status request, the page or the self-check throws, so that `maintain` does
    // not reject because of them.
    logCheckUnavailable(error)
  }
}
