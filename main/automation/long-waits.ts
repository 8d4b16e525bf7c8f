import { groupBy } from '../../shared/base/lists'
import { HOUR, koreanDay } from '../../shared/base/time'
import type { OrderLine } from '../../shared/orders/order-line'
import { lineKey } from '../../shared/orders/order-view'
import type { Clock } from '../base/clock'
import type { News, NewsDeps } from './news'

/** For how long the seller need not know that an order waits. */
export const PATIENCE = 3 * HOUR

interface LongWaitsDeps {
  clock: Pick<Clock, 'now'>
  news: News
  /** Notices, and the lines that they were about. */
  told: NewsDeps['told']
  /** Names the notices. */
  operation: string
  title: (orders: number) => string
  body: string
}

/**
 * Lines that an automation ought to work on, and can't say yet how. That passes mostly by itself. Of what doesn't, the
 * seller hears once, and at most once a day for each store.
 */
export class LongWaits {
  /** By line. */
  #since = new Map<string, number>()

  constructor(private readonly deps: LongWaitsDeps) {}

  /** Call it in each run with all that wait now. */
  look(lines: readonly OrderLine[]) {
    const { clock, news, told, operation, title, body } = this.deps
    const now = clock.now()
    const before = this.#since
    this.#since = new Map(lines.map((line) => [lineKey(line), before.get(lineKey(line)) ?? now]))
    const late = lines.filter((line) => now - (this.#since.get(lineKey(line)) ?? now) >= PATIENCE)
    for (const [storeId, own] of groupBy(late, (line) => line.storeId)) {
      const notificationId = `${operation}:waiting:${storeId}:${koreanDay(now)}`
      const keys = own.map((line) => `${operation}:${lineKey(line)}`)
      if (told.has(notificationId) || keys.every((key) => told.has(key))) continue
      const count = new Set(own.map(({ orderNo }) => orderNo)).size
      news.inform({ notificationId, orderSeverity: 'important', storeId, title: title(count), body }, () =>
        told.add(notificationId, ...keys),
      )
    }
  }
}
