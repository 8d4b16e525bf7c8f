/*
 * Wires together what registers products on 11번가 and what completes them afterwards. One
 * `DailyCounts` and one `Completions` are shared: the registration receives both, and the filling
 * asks the same `Completions` what is still coming or unfinished. Each store of state gets its own
 * folder name from `file`, so two of them must not be given the same name.
 */
import { DAY, HOUR } from '../../../shared/base/time'
import { ST11_DAILY_LIMIT } from '../../../shared/products/keeping/daily-limits'
import type { MarketContext } from '../../market/market'
import type { MarketFilling } from '../../market/products/registration/filling'
import { DailyCounts, StoreRests } from '../../market/products/registration/limits'
import type { St11Center } from '../center/st11-center'
import { countSt11Selling } from '../products/catalog'
import { bulkFixQueue, sentProducts } from './completion-lists'
import { Completions } from './completions'
import { St11Registration } from './st11-registration'

export interface RegistrationOptions
  extends Pick<
    MarketContext,
    'clock' | 'file' | 'governor' | 'getSettings' | 'catalog' | 'pendingProductPreparation' | 'registrations'
  > {
  center: Pick<St11Center, 'work'>
  /** Instead of what the release says. */
  isPaused?: boolean
}

/** Registers products on 11번가, and completes them. */
export function makeSt11Registration(options: RegistrationOptions) {
  const { clock, file, catalog, center } = options
  const counts = new DailyCounts({ clock, folder: file('st11-registration-daily'), limit: ST11_DAILY_LIMIT })
  const completions = new Completions({
    ...options,
    queue: bulkFixQueue({ folder: file('st11-bulk-fix'), clock }),
    sent: sentProducts({ folder: file('st11-bulk-unconfirmed'), clock }),
    counts,
  })
  const registration = new St11Registration({
    ...options,
    completions,
    counts,
    full: new StoreRests({ clock, folder: file('st11-center-daily-full'), lasts: DAY, named: true }),
    rests: new StoreRests({ clock, folder: file('st11-fill-rest') }),
  })
  const job = { label: '자동 채우기', priority: 'product' } as const
  const filling: MarketFilling = {
    every: HOUR,
    mostProducts: 40,
    async capacity(storeId) {
      // Only a missing count sends a job to the center; a count of 0 from the catalog is taken as
      // it is.
      const listed = catalog.count(storeId) ?? (await center.work(storeId, job, countSt11Selling))
      // Products still awaited take up room too. With none listed and three sent without a clear
      // answer this gives 3, so filling does not replace them.
      return { current: listed + completions.coming(storeId) }
    },
    pendingCodes: options.pendingProductPreparation,
    unfinished: { has: completions.isUnfinished, complete: completions.resume },
  }
  return { completions, products: { registration, filling } }
}
