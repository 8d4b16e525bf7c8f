import type { OrderLine } from './order-line'
import type { OrdersSnapshot } from './snapshot'

/*
 * How the orders reach the page. A busy shop has tens of thousands of lines: more than one message holds, and far more than
 * may be sent each time that one of them changes.
 */

/** Lines that stand unchanged in the list before, from one place to another. */
export type LinesBefore = readonly [from: number, to: number]

/** The state of the orders, without the lines that the page has already. */
export interface OrdersUpdate extends Omit<OrdersSnapshot, 'orders' | 'earlier'> {
  /** One more than that of the state before. Without it nothing is left out. */
  number?: number
  orders: readonly (OrderLine | LinesBefore)[]
  earlier?: readonly (OrderLine | LinesBefore)[]
}

/** The state as it is now, for whoever has none yet. */
export interface FirstOrders extends OrdersSnapshot {
  number?: number
  /** The lists are empty, because a message has no room for them. So many lines follow, part by part of this size. */
  following?: { orders: number; earlier: number; size: number }
}

const AHEAD = 5

/** Reads all of it, however many lines there are. */
export async function wholeOrders(
  get: () => Promise<FirstOrders>,
  getMore: (state: number, from: number) => Promise<readonly OrderLine[]>,
): Promise<FirstOrders> {
  for (;;) {
    const { following, ...state } = await get()
    const { number = 0 } = state
    if (following === undefined) return state
    const lines: OrderLine[] = []
    const all = following.orders + following.earlier
    /** While one part is read here, the next ones are written there. */
    const asked: Promise<readonly OrderLine[]>[] = []
    let place = 0
    const ask = () => {
      if (place >= all) return
      const part = getMore(number, place)
      // Whoever waits for the part hears of the failure, or has heard of an earlier one.
      part.catch(() => {})
      asked.push(part)
      place += following.size
    }
    for (let part = 0; part < AHEAD; part++) ask()
    for (let part = await asked.shift(); part?.length; part = await asked.shift()) {
      ask()
      lines.push(...part)
    }
    if (lines.length < all) continue
    return { ...state, orders: lines.slice(0, following.orders), earlier: lines.slice(following.orders) }
  }
}

const isBefore = (part: OrderLine | LinesBefore): part is LinesBefore => Array.isArray(part)

/** Puts an update and the state before it together. */
export function updatedOrders(
  { orders, earlier = [] }: Pick<OrdersSnapshot, 'orders' | 'earlier'>,
  update: OrdersUpdate,
): OrdersSnapshot {
  const before = [...orders, ...earlier]
  const whole = (parts: OrdersUpdate['orders'], place: number, known: OrderLine[]) => {
    const [first] = parts
    // Whoever has drawn a list need not look through it again when it is the same.
    const isSame = parts.length === 1 && first !== undefined && isBefore(first)
    if (isSame && first[0] === place && first[1] === place + known.length) return known
    return parts.flatMap((part) => (isBefore(part) ? before.slice(...part) : part))
  }
  return {
    ...update,
    orders: whole(update.orders, 0, orders),
    earlier: update.earlier && whole(update.earlier, orders.length, earlier),
  }
}
