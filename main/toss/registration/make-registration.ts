import { MINUTE } from '../../../shared/base/time'
import { type CategoryRules, tossCategories } from '../../../shared/toss/registration/category'
import type { KovelaApi } from '../../account/kovela-api'
import type { MarketContext } from '../../market/market'
import type { MarketFilling } from '../../market/products/registration/filling'
import { diag } from '../../diagnostics/diag'
import type { TossCenter } from '../center/toss-center'
import type { SaleProofDeps } from '../products/deletion'
import { countTossProducts } from '../products/product-requests'
import type { TossTemplates } from '../templates/toss-templates'
import { CategoryChoice } from './category-choice'
import { Corrections } from './corrections'
import { TossInspection } from './inspection'
import { inspectingReason, MOST_PENDING, TossLimits } from './limits'
import { PendingProducts } from './pending-products'
import { ProductPictures } from './product-pictures'
import { Submission } from './submission'
import { TossRegistration } from './toss-registration'
import type { TrackedProducts } from './tracked-products'

export interface RegistrationOptions
  extends Pick<
      MarketContext,
      | 'clock'
      | 'http'
      | 'file'
      | 'governor'
      | 'getSettings'
      | 'catalog'
      | 'pendingProductPreparation'
      | 'readLatestOrders'
    >,
    Omit<SaleProofDeps, 'clock' | 'catalog'> {
  api: Pick<KovelaApi, 'productsByIds' | 'forbiddenWords' | 'llmChat' | 'getStoreSettings'>
  center: Pick<TossCenter, 'products'>
  templates: Pick<TossTemplates, 'forProducts' | 'requireChoice'>
  tracked: TrackedProducts
  /** The stand-ins' categories. */
  rules?: CategoryRules
  /** Sends products without a pause between them, which only stand-ins bear. */
  quick?: boolean
}

/** Registers products on Toss Shopping, and follows them until Toss has inspected them. */
export function makeTossRegistration(options: RegistrationOptions) {
  const { catalog, center, tracked, quick = false } = options
  const rules = options.rules ?? tossCategories()
  const limits = new TossLimits(options)
  const parts = {
    ...options,
    rules,
    limits,
    pictures: new ProductPictures(options),
    categories: new CategoryChoice({ ...options, categories: rules }),
    pending: new PendingProducts(options),
    submission: new Submission({ ...options, limits, ...(quick && { gapMs: 0 }) }),
  }
  const inspection = new TossInspection({ ...parts, corrections: new Corrections(parts) })
  const registration = new TossRegistration({
    ...parts,
    inspect: inspection.pass,
    ...(quick && { lookMs: 100 }),
  })
  const job = { label: '자동 채우기', priority: 'product' } as const
  const filling: MarketFilling = {
    every: 15 * MINUTE,
    mostProducts: 40,
    async capacity(storeId) {
      const listed =
        catalog.count(storeId) ??
        (await center.products.work(storeId, job, (page) => countTossProducts(page)))
      return { current: listed + tracked.coming(storeId).size }
    },
    async takesMore(storeId) {
      if (tracked.pending(storeId).length >= MOST_PENDING) return false
      const count = await center.products.work(storeId, job, (page) => limits.overInspected(page, storeId))
      if (count === undefined) return true
      limits.rests.begin(storeId)
      const message = inspectingReason(count)
      const entry = { area: 'toss', operation: 'product-register', code: 'TOSS_INSPECTING_WAIT' } as const
      diag.log({ level: 'info', ...entry, storeId, message })
      return false
    },
    pendingCodes: options.pendingProductPreparation,
  }
  return { inspection, products: { registration, filling } }
}
