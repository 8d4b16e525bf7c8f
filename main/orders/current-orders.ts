import { MINUTE } from '../../shared/base/time'
import type { Clock } from '../base/clock'
import type { OrderCollector } from './collector'

/** Where a store is collected every hour, its orders never get older. */
const OLDEST_MS = 75 * MINUTE

interface CurrentOrdersDeps {
  clock: Pick<Clock, 'now'>
  orders: () => Pick<OrderCollector, 'getOrdersSnapshot' | 'refreshStoreOrdersAndWait'>
}

/**
 * For whatever sends goods to a buyer without the marketplace having a say. Where nothing is collected by itself, and after
 * the computer has slept, the board may be yesterday's: buyers have cancelled since, or have moved. The store is read again
 * first then.
 */
export const onCurrentOrders =
  ({ clock, orders }: CurrentOrdersDeps) =>
  <More extends unknown[], Result>(act: (storeId: string, ...more: More) => Promise<Result>) =>
  async (storeId: string, ...more: More): Promise<Result> => {
    const store = orders()
      .getOrdersSnapshot()
      .stores.find((row) => row.storeId === storeId)
    const age = clock.now() - (store?.collectedAt ?? 0)
    // Of a store that could not be read there is no order to act on.
    const isOld = store?.state === 'ok' && (age < 0 || age > OLDEST_MS)
    if (isOld && !(await orders().refreshStoreOrdersAndWait(storeId))) {
      throw new Error('주문이 그사이 바뀌었는지 확인하지 못했습니다. 잠시 후 다시 시도하세요.')
    }
    return act(storeId, ...more)
  }
