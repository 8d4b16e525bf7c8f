import type { CollectProgress } from '../../shared/orders/collect-progress-record'
import { type OrdersUpdate, updatedOrders, wholeOrders } from '../../shared/orders/orders-update'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import { dataOf } from '../ui/bridge'

interface OrdersReader {
  /** `initial` marks the answer to the first request: its orders are not new to the seller. */
  take: (orders: OrdersSnapshot, initial: boolean) => void
  /** Only how far a collection is has changed. */
  progress: (orders: OrdersSnapshot) => void
  failed: (message: string) => void
}

/** Reads the orders of all stores once and puts together what the main process tells of them from then on. */
export function followOrders({ take, progress: takeProgress, failed }: OrdersReader) {
  let known: OrdersSnapshot | undefined
  let number: number | undefined
  /** Hears again what is told while the whole state is being read. */
  let early: (() => void)[] | undefined
  let hasEnded = false

  const publish = (orders: OrdersSnapshot, initial = false) => {
    known = orders
    take(orders, initial)
  }

  async function read() {
    const told: (() => void)[] = (early = [])
    try {
      const whole = await wholeOrders(
        () => dataOf(kovela.orders.get()),
        (...part) => dataOf(kovela.orders.getMore(...part)),
      )
      if (hasEnded || early !== told) return
      early = undefined
      number = whole.number
      publish(whole, known === undefined)
      for (const hearAgain of told) hearAgain()
    } catch (error) {
      if (hasEnded || early !== told) return
      early = undefined
      failed(error instanceof Error ? error.message : '')
    }
  }

  function hear(update: OrdersUpdate) {
    if (update.number === undefined) {
      early = undefined
      publish(updatedOrders({ orders: [] }, update))
    } else if (early !== undefined) early.push(() => hear(update))
    else if (known !== undefined && update.number === Number(number) + 1) {
      number = update.number
      publish(updatedOrders(known, update))
    } else if (known === undefined || update.number > Number(number)) void read()
  }

  function hearProgress(progress?: CollectProgress) {
    // What is being read may be from before the next store's turn, which takes a minute.
    early?.push(() => hearProgress(progress))
    if (known !== undefined) takeProgress((known = { ...known, progress }))
  }

  const ends = [kovela.orders.onUpdated(hear), kovela.orders.onProgress(hearProgress)]
  return {
    first: read(),
    end: () => {
      hasEnded = true
      for (const end of ends) end()
    },
  }
}
