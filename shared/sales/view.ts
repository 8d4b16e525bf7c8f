/*
 * Joins the results of several stores into one view with totals and notes, and picks the stores
 * that a text refers to. A store that could not be read stays in the list with its error but adds
 * nothing to the totals. The notes are chosen by what the results contain, so that a reader learns
 * when a sum is incomplete, has no order count or mixes different periods.
 */
import type { MarketplaceType } from '../market/marketplace'
import { type SalesFigures, sumFigures } from './figures'
import type { SalesPeriod } from './period'
import { isCalled, looseTitle } from '../stores/stores'

export interface SalesStore {
  storeId: string
  title: string
  marketplace: 'naver' | 'toss'
}

export interface SalesReading extends SalesFigures {
  /** Ends earlier than asked where the marketplace has not counted further. */
  period: SalesPeriod
  /** Until when the marketplace has counted. */
  dataThrough: string
}

/**
 * `ok` decides which fields exist: the figures and their period, or the error. Check it before
 * reading either.
 */
export type StoreSalesResult = SalesStore & (({ ok: true } & SalesReading) | { ok: false; error: string })

type Totals = { [Figure in keyof SalesFigures]: number | null } & { storeCount: number; complete: boolean }

/** The sales of several stores, with notes on how to read them. */
interface SalesView {
  requested: SalesPeriod
  queriedAt: string
  totals: Totals
  stores: readonly StoreSalesResult[]
  notes: string[]
}

/** Returns the stores that a text means: by id, by the whole title, or by a part of it. All without a text. */
export function selectSalesStores<
  Store extends Pick<SalesStore, 'storeId' | 'title'> & { marketplace?: MarketplaceType },
>(stores: readonly Store[], store = ''): Store[] {
  const wanted = looseTitle(store)
  if (wanted === '') return [...stores]
  const tests: ((one: Store) => boolean)[] = [
    ({ storeId }) => storeId === store.trim(),
    (one) => isCalled(one, store),
    ({ title }) => looseTitle(title).includes(wanted),
  ]
  // The tests run from strict to loose, and the first that finds a store decides. A text that
  // equals one store's id therefore selects that store alone, even if other titles contain it.
  return tests.map((test) => stores.filter(test)).find((found) => found.length > 0) ?? []
}

export function buildSalesView(
  requested: SalesPeriod,
  results: readonly StoreSalesResult[],
  now: number,
): SalesView {
  const read = results.filter((result) => result.ok)
  // Used when no store could be read. Zeros would look like a period without sales.
  const none = { salesAmount: null, refundAmount: null, netSalesAmount: null, orderCount: null }
  const complete = read.length === results.length
  // Periods are compared as texts, because a Set would keep two objects with the same days apart.
  const periods = new Set(read.map(({ period }) => `${period.from} ${period.to}`))
  const has = (marketplace: string) => read.some((result) => result.marketplace === marketplace)
  const notes: [applies: boolean, note: string][] = [
    [
      has('naver'),
      '네이버는 판매분석 기준이며 전날까지 매일 오전 9시 30분쯤 집계됩니다. period·dataThrough 가 요청 기간보다 짧으면 그만큼만 집계된 값입니다.',
    ],
    [has('toss'), '토스는 매출 인사이트 기준이며 dataThrough 시각까지 반영됩니다.'],
    [true, 'orderCount 는 판매건수(상품 주문 단위, 취소·환불 건 포함)입니다. 환불을 뺀 건수가 아닙니다.'],
    [
      read.some(({ orderCount }) => orderCount === null),
      '판매건수를 확인하지 못한 스토어가 있어 합계 orderCount 는 null 입니다(stores[].orderCount 참고).',
    ],
    [!complete, '조회하지 못한 스토어는 합계에서 빠졌습니다(stores 의 error 참고).'],
    [
      periods.size > 1,
      '스토어마다 실제 조회 기간(stores[].period)이 달라 합계에는 서로 다른 기간이 섞여 있습니다.',
    ],
  ]
  return {
    requested,
    queriedAt: new Date(now).toISOString(),
    totals: { ...(read.length > 0 ? sumFigures(read) : none), storeCount: read.length, complete },
    stores: results,
    notes: notes.flatMap(([applies, note]) => (applies ? [note] : [])),
  }
}
