import { groupBy } from '../../../shared/base/lists'
import { HOUR } from '../../../shared/base/time'
import type { OrderLine } from '../../../shared/orders/order-line'
import type { Clock } from '../../base/clock'
import { logAutoOrder } from './auto-order-outcome'

interface UnpaidOrdersDeps {
  clock: Pick<Clock, 'now'>
  lines: () => readonly OrderLine[]
}

/** Tells the log of paid orders without a time of payment, which are never bought by themselves. */
export class UnpaidOrders {
  readonly #loggedAt = new Map<string, number>()

  constructor(private readonly deps: UnpaidOrdersDeps) {}

  log(isServed: (storeId: string) => boolean) {
    const now = this.deps.clock.now()
    const unpaid = this.deps
      .lines()
      .filter(({ productOrderStatus, paidAt }) => productOrderStatus === 'PAYED' && !Number.isFinite(paidAt))
    for (const [storeId, lines] of groupBy(unpaid, (line) => line.storeId)) {
      if (!isServed(storeId) || now - (this.#loggedAt.get(storeId) ?? 0) < HOUR) continue
      this.#loggedAt.set(storeId, now)
      const productOrderNos = lines.map(({ productOrderNo }) => productOrderNo)
      logAutoOrder({ storeId, productOrderNos }, 'AUTO_ORDER_NO_PAID_AT')
    }
  }
}
