import type { AppSettings } from '../../shared/account/settings-record'
import { DAY } from '../../shared/base/time'
import type {
  DeleteRequest,
  DeletionProgress,
  DeletionResult,
} from '../../shared/products/keeping/deletion-record'
import { isFilled, isPaused } from '../../shared/products/keeping/fill'
import { rotationDue } from '../../shared/products/keeping/rotate'
import type { RegistrationProgress, RegistrationResult } from '../../shared/products/registration-record'
import { entryOf } from '../../shared/stores/per-store'
import type { Clock } from '../base/clock'
import { codeOf, CodedError, messageOf } from '../base/errors'
import type { LastChecks } from '../market/products/deletion'
import { StoreFullError } from '../market/products/registration/registration'
import type { RegisterProducts } from './registration-port'
import { type Entry, type RotationHistory, sentSince, withNew } from './rotation-history'

export interface ExchangeDeps {
  clock: Pick<Clock, 'now'>
  history: RotationHistory
  settings: () => AppSettings
  /** See `ProductOperations`. */
  pauseChanges: (storeId: string) => Promise<() => void>
  remove: (
    storeId: string,
    request: DeleteRequest,
    options: { automatic: true; excludeInspecting: true } & Required<LastChecks>,
  ) => Promise<DeletionResult>
  register: RegisterProducts
  /** See `MarketRegistration`. */
  unsettled: (storeId: string) => ReadonlyMap<string, number>
  /** The last run of each kind, which may still be an earlier one. */
  deletionOf: (storeId: string) => DeletionProgress | undefined
  registrationOf: (storeId: string) => RegistrationProgress | undefined
}

const NOT_BEGUN = 'ROTATION_NOT_BEGUN'
/** So long a product stays that the marketplace did not delete. The next oldest go instead. */
const REFUSED_MS = 30 * DAY

/** Exchanges products of one store. Each step is on the disk before it is taken, and the end tells the seller of all. */
export class Exchange {
  /** What was known before. */
  readonly #before: Entry
  readonly #result: NonNullable<Entry['lastResult']>
  /** Why products were left out. */
  readonly #reasons: string[] = []
  /** Since when products are being deleted. */
  #begunAt: number | undefined
  #registeringSince: number | undefined
  readonly #arrived: string[] = []
  /** Whether all that has arrived is on the disk, or soon will be. */
  #isSaved = true
  #deleting: readonly string[] = []
  #awaited: NonNullable<Entry['awaited']>
  /** Products that could not be deleted, and when that was tried. */
  readonly #refused: Record<string, number>

  /** `missing`: how many products are to take the place of deleted ones. */
  constructor(
    private readonly deps: ExchangeDeps,
    private readonly storeId: string,
    public missing: number,
  ) {
    const { clock, history, settings } = deps
    const at = clock.now()
    const { waitingForFill: _over, awaited = [], refused = {}, ...before } = history.get(storeId)
    this.#before = before
    this.#awaited = awaited
    this.#refused = Object.fromEntries(
      Object.entries(refused).filter(([, refusedAt]) => at - refusedAt < REFUSED_MS),
    )
    const refill = isFilled(settings(), storeId) && { refillByFill: true as const }
    this.#result = { at, deleted: 0, registered: 0, ...refill }
  }

  /** Registers what an earlier exchange has left to do. */
  async fillUp() {
    try {
      await this.replace()
    } catch (error) {
      if (!(error instanceof StoreFullError)) throw error
      // Others have come in their place.
      this.missing = 0
    }
  }

  /** Deletes the oldest products. */
  async delete(count: number) {
    const { storeId } = this
    const { clock, pauseChanges, remove, deletionOf } = this.deps
    this.#begunAt = clock.now()
    // Before anything is deleted: a run that fails must not begin again in the same night.
    this.#save()
    const goOn = await pauseChanges(storeId)
    const began = clock.now()
    const deletion = remove(
      storeId,
      { count, order: 'oldest' },
      {
        automatic: true,
        excludeInspecting: true,
        lookAgain: async () => this.#assertWanted(),
        keep: (id) => (id in this.#refused ? '센터가 삭제를 거절한 상품입니다.' : undefined),
        leaving: (channelNos) => {
          // Those that were refused together come once more.
          this.#deleting = [...new Set([...this.#deleting, ...channelNos])]
          this.#noteDeleted(this.#deleting.length)
        },
      },
    )
    goOn()
    try {
      const { deleted, failed, uncertain, kept = 0 } = await deletion
      for (const { id, named } of failed) if (named) this.#refused[id] = clock.now()
      this.#reasons.push(...[...failed, ...uncertain].map(({ reason }) => reason))
      this.#deleting = []
      // The uncertain ones are gone as a rule, and only the marketplace's list is late.
      this.#noteDeleted(deleted.length, deleted.length + uncertain.length - kept)
    } catch (error) {
      this.#deleting = []
      this.#noteDeleted(since(began, deletionOf(storeId))?.deleted ?? 0)
      throw error
    }
  }

  /** `free`: how many products may be gone. Where a store fills itself, that brings others. */
  #noteDeleted(deleted: number, free = deleted) {
    this.#result.deleted = deleted
    if (!this.#result.refillByFill) this.missing = free
    this.#save()
  }

  /**
   * Throws when the seller has switched it off. A deletion may wait for hours, until the backend or the marketplace has time
   * for it, and must not begin when the night is over.
   */
  #assertWanted() {
    const { clock, settings } = this.deps
    const setting = entryOf(settings().autoRotateStores, this.storeId)
    const isNight = rotationDue({ now: clock.now(), idleSeconds: Infinity, setting })
    const reason = isPaused(settings(), this.storeId)
      ? '자동 등록을 일시 중지했습니다.'
      : !setting?.enabled
        ? '정기 교체가 꺼져 상품을 삭제하지 않았습니다.'
        : this.#deleting.length === 0 && !isNight
          ? '새벽에 시작하지 못해 다음 새벽으로 미루었습니다.'
          : undefined
    if (reason !== undefined) throw new CodedError(NOT_BEGUN, reason, { cls: 'business' })
  }

  /** Registers what is missing, as far as that is possible. */
  async replace() {
    const { clock, register, registrationOf } = this.deps
    const began = clock.now()
    this.#registeringSince = began
    this.#save()
    try {
      const done = await register(this.storeId, { count: this.missing }, { automatic: 'rotate' })
      this.#noteRegistered(began, done.registered.length, done)
      this.#reasons.push(...done.failed.map(({ reason }) => reason), ...(done.stopped ? [done.stopped] : []))
    } catch (error) {
      const { registered = 0, result } = since(began, registrationOf(this.storeId)) ?? {}
      this.#noteRegistered(began, registered, result)
      throw error
    } finally {
      this.#registeringSince = undefined
    }
  }

  #noteRegistered(began: number, registered: number, done?: RegistrationResult) {
    this.#result.registered += registered
    const counted = new Set(done?.registered.map(({ productId }) => productId))
    const sent = sentSince(this.deps.unsettled(this.storeId), began)
    const more = sent.map((itemKey) => ({ itemKey, isCounted: counted.has(itemKey) }))
    this.#awaited = withNew(this.#awaited, more)
    this.missing = Math.max(0, this.missing - registered - more.filter(({ isCounted }) => !isCounted).length)
  }

  /** Call it for each product that the store gets. */
  noteArrived(itemKey: string) {
    if (this.#registeringSince === undefined) return
    this.#arrived.push(itemKey)
    // Hundreds come in the same moment.
    if (this.#isSaved) queueMicrotask(() => this.#saveArrived())
    this.#isSaved = false
  }

  #saveArrived() {
    this.#isSaved = true
    if (this.#registeringSince === undefined) return
    try {
      this.#save()
    } catch {
      // The end of the run saves it, too.
    }
  }

  end(failure?: { error: unknown }) {
    const { lastRunAt, lastResult } = this.#before
    const result = this.#result
    if (failure) {
      // Other work was a moment faster, or it came too late: nothing has begun.
      const isPutOff = ['PRODUCTS_BUSY', NOT_BEGUN].includes(codeOf(failure.error) ?? '')
      if (isPutOff && result.deleted === 0) this.#begunAt = undefined
      this.#reasons.push(messageOf(failure.error, '상품 정기 교체 실패'))
    }
    const isNew = this.#begunAt !== undefined
    // What was missing belongs to the exchange before.
    if (!isNew) {
      result.deleted += lastResult?.deleted ?? 0
      result.registered += lastResult?.registered ?? 0
    }
    const error = [...new Set(this.#reasons)].join(' | ')
    const { isOpen: _ended, ...entry } = this.#entry()
    this.deps.history.set(this.storeId, {
      ...entry,
      lastRunAt: this.#begunAt ?? lastRunAt,
      lastResult: { ...result, ...(error && { error }) },
    })
  }

  #save() {
    this.deps.history.set(this.storeId, this.#entry())
  }

  /** What the next run needs to know, should the application end now. */
  #entry(): Entry {
    const isRegistering = this.#registeringSince !== undefined
    return {
      ...this.#before,
      // What the one before has done is told no more, and this one counts on.
      ...(this.#begunAt !== undefined && {
        lastRunAt: this.#begunAt,
        lastResult: this.#result,
        isOpen: true,
      }),
      missing: this.missing,
      ...(this.#deleting.length > 0 && { deleting: this.#deleting }),
      ...(this.#awaited.length > 0 && { awaited: this.#awaited }),
      ...(Object.keys(this.#refused).length > 0 && { refused: this.#refused }),
      ...(isRegistering && { registeringSince: this.#registeringSince, arrived: this.#arrived }),
    }
  }
}

/** Work that was refused at once has no record of its own, only that of an earlier run. */
const since = <Run extends { startedAt: number }>(began: number, run: Run | undefined): Run | undefined =>
  run && run.startedAt >= began ? run : undefined
