import type { DeliveryRow, ListPage, ListQuestion, OrderRow, OrderSummary } from '../../../in-page/order-page'
import type { Script } from '../../../platform/shell'
import { DAY, koreanDay } from '../../../shared/base/time'
import { startOfDay } from '../../../shared/orders/reading/day-ranges'
import { LOOKBACK_DAYS } from '../../../shared/orders/snapshot'
import type { CenterPage } from '../center/center-page'
import { deliveryPage, orderListPage, summaryScript } from './order-page'

/** One store's orders, reduced to the fields that we use. */
export interface StoreRows {
  orders: OrderRow[]
  deliveries: DeliveryRow[]
  /** The center has more deliveries than were read. */
  isCut?: boolean
}

export interface StoreRead extends StoreRows, OrderSummary {}

/** Each request has this limit of its own: a busy shop needs dozens. */
const LIMITS = {
  limitMs: 45_000,
  tooLong: '주문 수집 시간 초과 (45초)',
  failed: '주문 조회 실패',
}
const MOST_PAGES = 10
/** So far the orders are searched for those that are still open: a buyer may return goods after weeks. */
const LAST_PAGE = 100

/** By product order number. */
export type KnownDeliveries = ReadonlyMap<string, DeliveryRow>

export const byNumber = (rows: readonly DeliveryRow[]): KnownDeliveries =>
  new Map(rows.map((row) => [numberOf(row), row]))

interface Wanted {
  now: number
  /** From the last reading. Those of orders that have arrived since need not be read again. */
  known: KnownDeliveries
  /** Also read the numbers of the store's products. */
  readCounts: boolean
  signal?: AbortSignal
}

/** Reads the orders of the store that the page works for. */
export async function readStore(
  page: CenterPage,
  { now, known, readCounts, signal }: Wanted,
): Promise<StoreRead> {
  const rows = new RowReader(page, signal)
  const summary = await page.centerCall(summaryScript(readCounts), LIMITS)
  // This computer's clock may be behind.
  const [from, to] = [now - LOOKBACK_DAYS * DAY, now + DAY]
  const { rows: orders } = await rows.orders(from, to)
  const settled = orders.flatMap((row) => {
    const delivery = known.get(numberOf(row))
    return delivery && isSettled(row, delivery) ? [delivery] : []
  })
  const numbers = new Set(settled.map(numberOf))
  const others = orders.filter((row) => !numbers.has(numberOf(row)))
  const { rows: read, isWhole } = await rows.deliveriesOf(others, from, to)
  return { ...summary, orders, deliveries: [...settled, ...read], isCut: !isWhole }
}

/** How far a list is read. */
interface Extent<Row> {
  /** Beyond the newest pages, only these rows are returned, and the list is searched for them to its end. */
  isNeeded?: (row: Row) => boolean
  /** Gets the rows of each page, and returns whether that is enough. */
  take?: (rows: readonly Row[]) => boolean
}

/** Reads what was paid in a time, page by page. */
export class RowReader {
  constructor(
    private readonly page: CenterPage,
    private readonly signal?: AbortSignal,
  ) {}

  /** Of those that the newest pages don't reach, only the open ones. */
  orders(from: number, to: number) {
    return this.#read(orderListPage, from, to, { isNeeded: isOpen })
  }

  deliveries(from: number, to: number) {
    return this.#read(deliveryPage, from, to)
  }

  /** Those of these orders: page by page as long as that finds some, and then by the days of the ones that are open. */
  async deliveriesOf(orders: readonly OrderRow[], from: number, to: number) {
    const missing = new Map(orders.map((row) => [numberOf(row), row]))
    const found: DeliveryRow[] = []
    const take = (rows: readonly DeliveryRow[]) => {
      const own = rows.filter((row) => missing.delete(numberOf(row)))
      found.push(...own)
      return own.length
    }
    const { isWhole } = await this.#read(deliveryPage, from, to, {
      take: (rows) => take(rows) === 0 || missing.size === 0,
    })
    if (isWhole) return { rows: found, isWhole }
    for (const [number, row] of missing) if (!isOpen(row)) missing.delete(number)
    // Most buyers pay at once, and the others within days.
    for (const [first, last] of [
      [0, 1],
      [1, 4],
    ] as const) {
      for (const day of new Set([...missing.values()].map(dayOf))) {
        const isFound = () => ![...missing.values()].some((row) => dayOf(row) === day)
        if (isFound()) continue
        const start = startOfDay(day)
        // oxlint-disable-next-line no-await-in-loop -- one day after another
        await this.#read(deliveryPage, start + first * DAY, start + last * DAY - 1, {
          take: (rows) => take(rows) > 0 && isFound(),
        })
      }
    }
    return { rows: found, isWhole }
  }

  async #read<Row>(
    script: (question: Omit<ListQuestion, 'query'>) => Script<ListPage<Row>>,
    from: number,
    to: number,
    { isNeeded, take = () => false }: Extent<Row> = {},
  ): Promise<{ rows: Row[]; isWhole: boolean }> {
    const merchantNo = await this.page.merchantNo()
    const rows: Row[] = []
    const ask = (page: number) => this.page.centerCall(script({ merchantNo, from, to, page }), LIMITS)
    for (let page = 1; page <= (isNeeded ? LAST_PAGE : MOST_PAGES); page++) {
      this.signal?.throwIfAborted()
      // oxlint-disable-next-line no-await-in-loop -- one page after another, as a person turns them
      const first = await ask(page)
      // Once only: the center may count what it never lists.
      // oxlint-disable-next-line no-await-in-loop
      const second = first.isShort ? await ask(page) : undefined
      const read = second ? { ...second, rows: [...first.rows, ...second.rows] } : first
      rows.push(...(isNeeded && page > MOST_PAGES ? read.rows.filter(isNeeded) : read.rows))
      const isEnough = take(read.rows)
      if (!read.more) return { rows, isWhole: true }
      if (isEnough) break
    }
    return { rows, isWhole: false }
  }
}

const numberOf = ({ productOrderNo }: OrderRow | DeliveryRow) => String(productOrderNo)
const dayOf = ({ orderDateTime }: OrderRow) => koreanDay(Number(orderDateTime))

/** It was on its way when its delivery was read, or never will be: that hardly changes any more. */
const isSettled = ({ productOrderStatus }: OrderRow, { deliveryInvoiceNo }: DeliveryRow) =>
  String(productOrderStatus).startsWith('CANCEL') ||
  (productOrderStatus !== 'PAYED' && Boolean(deliveryInvoiceNo))

/** Its line can be worked on, or its tracking number was registered lately. */
const isOpen = ({ productOrderStatus, claimStatus, orderDateTime }: OrderRow) =>
  Number(orderDateTime) > 0 &&
  (productOrderStatus === 'PAYED' ||
    productOrderStatus === 'DELIVERING' ||
    (Boolean(claimStatus) && !/(DONE|REJECT)$/.test(String(claimStatus))))
