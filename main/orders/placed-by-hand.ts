import type { Handlers, IpcResult } from '../../shared/bridge-contract'
import type { OrderPart } from '../../shared/orders/order-line'

type PlaceOrder = Handlers['actions']['placeOwnerclanOrder']

interface PlacedByHandDeps {
  /** Undefined when it could not start; `place` then says why. */
  ordering?: { isBusy(): boolean }
  autoOrder?: { manual(order: OrderPart): void }
}

const BUSY: IpcResult = {
  ok: false,
  error: { code: 'OC_BUSY', message: '오너클랜 발주가 진행 중입니다. 잠시 후 다시 시도하세요.' },
}

/**
 * Keeps the automatic ordering from buying what a person buys by hand. It never buys that order again, even when the
 * purchase by hand fails.
 */
export const placedByHand =
  (deps: PlacedByHandDeps, place: PlaceOrder): PlaceOrder =>
  async (storeId, orderNo, productOrderNos, options) => {
    const { ordering, autoOrder } = deps
    if (ordering !== undefined) {
      if (ordering.isBusy()) return BUSY
      autoOrder?.manual({ storeId, orderNo, productOrderNos })
    }
    return place(storeId, orderNo, productOrderNos, options)
  }
