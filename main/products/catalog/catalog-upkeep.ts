import { HOUR } from '../../../shared/base/time'
import { marketplaces } from '../../../shared/market/marketplace'
import type { Store } from '../../../shared/stores/store-record'
import { marketOf } from '../../../shared/stores/stores'
import type { Clock } from '../../base/clock'
import { messageOf } from '../../base/errors'
import { classifyFollowUp } from '../../diagnostics/classify'
import { diag } from '../../diagnostics/diag'
import { isPutOff } from '../../market/center/put-off'
import { type CatalogChange, type ProductCatalog, RECONCILE_OVERDUE_MS } from './product-catalog'

/** Shorter than a day, so that a check late last night does not put off the next one to the day after. */
const RECONCILE_INTERVAL_MS = 18 * HOUR
const RECONCILE_RETRY_MS = 6 * HOUR
/** For a store whose center only had no time. Meanwhile another one has its turn. */
const PUT_OFF_MS = HOUR
/** For what another computer has registered. Whoever changes places often need not read it all each time. */
const RECONCILE_ELSEWHERE_MS = 3 * HOUR

interface CatalogUpkeepDeps {
  clock: Pick<Clock, 'now'>
  catalog: Pick<ProductCatalog, 'isBuilt' | 'build' | 'reconcile' | 'reconciledAt' | 'count'>
  /** The stores that this application runs. */
  stores: () => Promise<readonly Store[]>
  automationOwner: () => boolean
  /** Somebody works on the store's products, or logs it in. */
  busy: (storeId: string) => boolean
  isLoggedIn: (storeId: string) => Promise<boolean>
  /** When the marketplace was last seen to have products that were not registered here. */
  registeredElsewhereAt: (storeId: string) => number | undefined
}

/** In the early morning nobody needs the marketplaces. Counts by this computer's own clock. */
export const inNightWindow = (at: number): boolean => {
  const hour = new Date(at).getHours()
  return hour >= 3 && hour < 6
}

const texts = {
  build: {
    done: 'CATALOG_BUILT',
    failed: 'CATALOG_BUILD_FAILED',
    what: '상품 목록 만듦',
    label: '상품 목록',
    verb: '만들지',
  },
  reconcile: {
    done: 'CATALOG_RECONCILED',
    failed: 'CATALOG_RECONCILE_FAILED',
    what: '상품 목록 점검',
    label: '상품 목록 점검',
    verb: '점검하지',
  },
} as const

const blockedTexts = { busy: '이 스토어 작업 중', 'logged-out': '로그인 필요' } as const

/**
 * Keeps the catalogs of all stores current: builds those that are missing, and checks each about once a day, at night
 * where that is possible. Where a store cannot be read now, it waits for the next time.
 */
export class CatalogUpkeep {
  /** Until when a store whose check has failed is left alone. */
  readonly #restUntil = new Map<string, number>()
  readonly #deferredAt = new Map<string, number>()
  #begun = false
  /** Another computer does the automatic work. */
  #isElsewhere = false
  #takenOverAt = 0

  constructor(private readonly deps: CatalogUpkeepDeps) {}

  /** Call it when this computer has got the automatic work, or no longer has it; `forNow`: nobody knows who has it. */
  readonly automatic = (on: boolean, forNow: boolean) => {
    if (on && this.#isElsewhere) this.#takenOverAt = this.deps.clock.now()
    if (on || !forNow) this.#isElsewhere = !on
  }

  /** Rejects only when the list of stores cannot be had. */
  readonly tick = async () => {
    const stores = (await this.deps.stores()).filter(({ storeId }) => storeId)
    if (!this.#begun) for (const store of stores) this.#logStatus(store)
    this.#begun = true
    if (await this.#buildMissing(stores)) await this.#reconcileDue(stores)
  }

  /** Returns false when another computer has taken over. */
  async #buildMissing(stores: readonly Store[]): Promise<boolean> {
    const { catalog, automationOwner } = this.deps
    for (const store of stores) {
      if (!automationOwner()) return false
      if (catalog.isBuilt(store.storeId) || (await this.#blocked(store.storeId))) continue
      await this.#run('build', store)
    }
    return true
  }

  /** Checks at most one store of each marketplace, so that none sees a burst. */
  async #reconcileDue(stores: readonly Store[]) {
    const { clock, automationOwner } = this.deps
    const night = inNightWindow(clock.now())
    const served = new Set<string>()
    for (const store of stores) {
      const { storeId } = store
      if (served.has(marketOf(store)) || !this.#isDue(storeId, night)) continue
      if (!automationOwner()) return
      const reason = await this.#blocked(storeId)
      if (reason) {
        this.#logDeferred(store, blockedTexts[reason])
        continue
      }
      served.add(marketOf(store))
      await this.#run('reconcile', store)
    }
  }

  #isDue(storeId: string, night: boolean): boolean {
    const reconciledAt = this.deps.catalog.reconciledAt(storeId)
    const now = this.deps.clock.now()
    const rest = (this.#restUntil.get(storeId) ?? 0) - now
    // Further ahead than any rest: the clock was set back.
    if (reconciledAt === undefined || (rest > 0 && rest <= RECONCILE_RETRY_MS)) return false
    const age = now - reconciledAt
    const usual = night ? RECONCILE_INTERVAL_MS : RECONCILE_OVERDUE_MS
    // A product that it doesn't list stays on sale when the supplier has no more of it.
    const elsewhereAt = Math.max(this.#takenOverAt, this.deps.registeredElsewhereAt(storeId) ?? 0)
    const life = reconciledAt < elsewhereAt ? RECONCILE_ELSEWHERE_MS : usual
    // In the future, when the clock was set back.
    return age < 0 || age >= life
  }

  async #blocked(storeId: string): Promise<keyof typeof blockedTexts | undefined> {
    const { busy, isLoggedIn } = this.deps
    if (busy(storeId)) return 'busy'
    if (!(await isLoggedIn(storeId).catch(() => false))) return 'logged-out'
    // Work may have begun during the check.
    return busy(storeId) ? 'busy' : undefined
  }

  async #run(kind: keyof typeof texts, store: Store) {
    const { done, failed, what, label, verb } = texts[kind]
    if (kind === 'reconcile') log(store, 'CATALOG_RECONCILE_STARTED', '상품 목록 점검 시작')
    try {
      const change = await this.deps.catalog[kind](store.storeId)
      const { pending, total } = change
      if (pending) {
        const message = `${label} 진행 중: 목록 ${total}개 중 관리코드를 못 읽은 상품 ${pending}개는 다음 주기에 이어서 읽습니다(요청 반복 경고를 피하려고 한 주기에 조금씩 읽습니다)`
        log(store, 'CATALOG_PARTIAL', message)
      } else log(store, done, `${what}: ${summaryOf(change)}`)
    } catch (error) {
      const rest = isPutOff(error) ? PUT_OFF_MS : RECONCILE_RETRY_MS
      this.#restUntil.set(store.storeId, this.deps.clock.now() + rest)
      const message = `상품 목록을 ${verb} 못했습니다(예전 목록 유지): ${messageOf(error)}`
      log(store, failed, message, { level: 'warn', cls: classifyFollowUp(error) })
    }
  }

  #logStatus(store: Store) {
    const { clock, catalog } = this.deps
    const reconciledAt = catalog.reconciledAt(store.storeId)
    if (reconciledAt === undefined) {
      log(store, 'CATALOG_STATUS', '상품 목록 상태: 아직 없음 — 곧 만듭니다')
      return
    }
    const hours = Math.trunc((clock.now() - reconciledAt) / HOUR)
    const [interval, overdue] = [RECONCILE_INTERVAL_MS / HOUR, RECONCILE_OVERDUE_MS / HOUR]
    const wait =
      hours >= overdue
        ? '바로 점검'
        : hours >= interval
          ? `새벽 또는 ${overdue - hours}시간 뒤 점검`
          : `${interval - hours}시간 뒤 새벽부터 점검`
    const count = catalog.count(store.storeId) ?? 0
    const message = `상품 목록 상태: 전체 ${count}개 · 마지막 점검 ${hours}시간 전 → ${wait}`
    log(store, 'CATALOG_STATUS', message)
  }

  #logDeferred(store: Store, reason: string) {
    const now = this.deps.clock.now()
    const age = now - (this.#deferredAt.get(store.storeId) ?? 0)
    if (age >= 0 && age < RECONCILE_RETRY_MS) return
    this.#deferredAt.set(store.storeId, now)
    const message = `상품 목록 점검을 미뤘습니다(${reason}) — 다음 주기에 다시 봅니다`
    log(store, 'CATALOG_RECONCILE_DEFERRED', message)
  }
}

const summaryOf = ({ added, removed, total, kept }: CatalogChange) =>
  `추가 ${added}개 · 제거 ${removed}개 · 전체 ${total}개${kept ? ` · 엑셀에 없어 그대로 둔 ${kept}개` : ''}`

function log(
  store: Store,
  code: string,
  message: string,
  more: Partial<Pick<Parameters<typeof diag.log>[0], 'level' | 'cls'>> = {},
) {
  const { area } = marketplaces[marketOf(store)]
  diag.log({
    level: 'info',
    area,
    operation: 'product-catalog',
    code,
    message,
    storeId: store.storeId,
    ...more,
  })
}
