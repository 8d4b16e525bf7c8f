import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import { follow } from '../ui/follow'

interface OrdersReader {
  /** `initial` marks the answer to the first request: its orders are not new to the seller. */
  take: (orders: OrdersSnapshot, initial: boolean) => void
  failed: (message: string) => void
}

/** Requests the orders of all stores once and puts together what the main process tells of them from then on. */
export function followOrders({ take, failed }: OrdersReader) {
  const first = kovela.orders.get()
  let known: OrdersSnapshot | undefined
  const publish = (orders: OrdersSnapshot, initial: boolean) => {
    known = orders
    take(orders, initial)
  }
  const ends = [
    follow({ listen: kovela.orders.onUpdated, read: () => first, take: publish, failed }),
    kovela.orders.onProgress((progress) => {
      if (known !== undefined) publish({ ...known, progress }, false)
    }),
  ]
  return {
    first,
    end: () => {
      for (const end of ends) end()
    },
  }
}
