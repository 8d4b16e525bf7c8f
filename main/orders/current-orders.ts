import { CodedError } from '../base/errors'
import { DAY, MINUTE } from '../../shared/base/time'
import type { OrderLine } from '../../shared/orders/order-line'
import type { StoreCollection } from '../../shared/orders/snapshot'
import type { OrderCollector } from './collector'

/** The marketplace doesn't tell how the order is now. */
class UncheckedOrderError extends CodedError {
  override readonly publicCode = true

  constructor({ state, title }: Partial<StoreCollection> = {}) {
    const advice = state === 'logged-out' ? `${title} 스토어에 로그인한 뒤` : '잠시 후'
    super('ORDER_UNCHECKED', `주문이 그사이 바뀌었는지 확인하지 못했습니다. ${advice} 다시 시도하세요.`)
  }
}

/**
 * How old an order may be for whoever buys it. Its buyer may cancel at any moment, and the seller may send it from the own
 * shelf. What was bought then may be packed before anybody notices. To look more often would take longer than to buy.
 */
export const OLDEST_TO_BUY_MS = 2 * MINUTE

const MOST_AT_ONCE = 20

/**
 * The order, and others that the seller may buy next: many are bought one after the other, and to look at all of them takes
 * no longer than at one.
 */
function lookedAtWith(orderNo: string, lines: readonly OrderLine[]): string[] {
  const orderedAt = lines.find((line) => line.orderNo === orderNo)?.orderedAt ?? 0
  const distance = (line: OrderLine) => Math.abs(line.orderedAt - orderedAt)
  const waiting = lines.filter(
    (line) =>
      line.productOrderStatus === 'PAYED' &&
      line.section !== 'claim' &&
      line.ownerclan?.state === 'not-ordered' &&
      distance(line) < DAY,
  )
  const nearest = waiting.toSorted((one, other) => distance(one) - distance(other))
  return [...new Set([orderNo, ...nearest.map((line) => line.orderNo)])].slice(0, MOST_AT_ONCE)
}

/**
 * For whatever sends goods to a buyer without the marketplace having a say. Where nothing is collected by itself, and after
 * the computer has slept, the board may be yesterday's: buyers have cancelled since, or have moved. The order is looked at
 * again first then, and its whole store where that doesn't show it.
 */
export const onCurrentOrders =
  (orders: () => Pick<OrderCollector, 'getOrdersSnapshot' | 'lookAtOrders' | 'readLatestOrders'>) =>
  <More extends unknown[], Result>(
    act: (storeId: string, orderNo: string, ...more: More) => Promise<Result>,
  ) =>
  async (storeId: string, orderNo: string, ...more: More): Promise<Result> => {
    const { orders: lines } = orders().getOrdersSnapshot()
    const store = () =>
      orders()
        .getOrdersSnapshot()
        .stores.find((one) => one.storeId === storeId)
    const state = store()?.state
    const own = lines.filter((line) => line.storeId === storeId)
    // A store that could not be read is asked again. Without a login there is nothing to ask.
    const canBeRead = state === 'ok' || state === 'error'
    if (state === 'logged-out' && own.every((line) => line.orderNo !== orderNo))
      throw new UncheckedOrderError(store())
    const numbers = lookedAtWith(orderNo, own)
    const isCurrent = async () =>
      (await orders().lookAtOrders(storeId, numbers, OLDEST_TO_BUY_MS))?.has(orderNo) ||
      (await orders().readLatestOrders(storeId, OLDEST_TO_BUY_MS))
    // The reading may have found the login lost.
    if (canBeRead && !(await isCurrent())) throw new UncheckedOrderError(store())
    return act(storeId, orderNo, ...more)
  }
