import type { AppSettings } from '../../../shared/account/settings-record'
import { HOUR } from '../../../shared/base/time'
import { TOSS_DAILY_LIMIT } from '../../../shared/products/keeping/daily-limits'
import { entryOf } from '../../../shared/stores/per-store'
import { tossInspecting } from '../../../shared/toss/products/status'
import type { Clock } from '../../base/clock'
import { CodedError } from '../../base/errors'
import { classifyError } from '../../diagnostics/classify'
import { hadNoTurn } from '../../market/center/center-slot-lock'
import { DailyCounts, StoreRests } from '../../market/products/registration/limits'
import { MarketCooldownError } from '../../market/traffic/market-governor'
import { findProduct, type Page } from '../products/product-requests'
import { TossRequestError } from '../toss-error'
import type { TrackedProducts } from './tracked-products'

/** Toss takes no new products of the store for now. The cause is missing when it has said so earlier. */
export class TossRegistrationLimitedError extends CodedError {
  constructor(cause?: unknown) {
    super('TOSS_REGISTRATION_LIMITED', '토스가 등록을 일시 제한했습니다. 잠시 후 다시 시도하세요.', {
      cls: 'business',
      cause,
    })
  }
}

/**
 * Whether Toss refuses because of too many requests, or with 403 because of too many new products. Nothing is wrong with the
 * product then.
 */
export const isLimited = (error: unknown): boolean =>
  error instanceof TossRegistrationLimitedError ||
  error instanceof MarketCooldownError ||
  (error instanceof TossRequestError &&
    (error.status === 403 || error.status === 429 || error.errorCode === 'TEMPORARY_ERROR'))

/** How a failure ends the work on a store's products. Undefined when it concerns one of them, and the others go on. */
export function endingOf(error: unknown): 'limited' | 'no-turn' | 'logged-out' | undefined {
  if (isLimited(error)) return 'limited'
  if (hadNoTurn(error)) return 'no-turn'
  return classifyError(error) === 'auth' ? 'logged-out' : undefined
}

/** So many products may be under way to the center's list, and so many in its inspection. */
export const MOST_PENDING = 10
const MOST_INSPECTED = 30
/** Inspections that take longer are no longer waited for. */
const INSPECTION_MS = 6 * HOUR

interface LimitsDeps {
  clock: Pick<Clock, 'now'>
  file: (name: string) => string
  tracked: TrackedProducts
  getSettings: () => AppSettings
}

/** What keeps each store below the limits that Toss sets for new products and does not tell. */
export class TossLimits {
  readonly counts: DailyCounts
  /** Stores of which Toss takes no new products. */
  readonly cooldown: StoreRests
  /** Stores that are not filled for a while. */
  readonly rests: StoreRests
  /** Products whose inspection has certainly ended. */
  readonly #inspected = new Set<string>()

  constructor(private readonly deps: LimitsDeps) {
    const { clock, file } = deps
    this.counts = new DailyCounts({ clock, folder: file('toss-registration-daily'), limit: TOSS_DAILY_LIMIT })
    this.cooldown = new StoreRests({ clock, folder: file('toss-registration-cooldown') })
    this.rests = new StoreRests({ clock, folder: file('toss-fill-rest') })
  }

  /**
   * Returns how many products Toss inspects if it has too many for more. Its own count is hours behind, so whole products
   * are read, but only when there may be too many.
   */
  async overInspected(page: Page, storeId: string): Promise<number | undefined> {
    const { clock, tracked, getSettings } = this.deps
    if (entryOf(getSettings().tossInspectingGate, storeId) === false) return undefined
    const since = clock.now() - INSPECTION_MS
    const open = tracked
      .inspected(storeId)
      .filter(
        ({ deleted, registeredAt, tossProductId }) =>
          !deleted && registeredAt >= since && !this.#inspected.has(tossProductId),
      )
    let [count, left] = [0, open.length]
    for (const { tossProductId } of open) {
      if (count + left <= MOST_INSPECTED) return undefined
      const status = (await findProduct(page, tossProductId))?.productInfo.inspectionStatus ?? 'COMPLETE'
      if (status.startsWith('COMPLETE')) this.#inspected.add(tossProductId)
      if (tossInspecting(status)) count++
      left--
    }
    return count > MOST_INSPECTED ? count : undefined
  }
}

export const inspectingReason = (count: number) =>
  `토스 검수중 상품 ${count}개 — 검수가 줄면 이어서 등록합니다.`
