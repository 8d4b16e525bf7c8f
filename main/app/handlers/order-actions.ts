import type { IpcResult } from '../../../shared/bridge-contract'
import { listOf, text } from '../../../shared/bridge-contract/define'
import type { Services } from '../services'

type Action = (...args: unknown[]) => Promise<IpcResult>

const BUSY: IpcResult = {
  ok: false,
  error: { code: 'OC_BUSY', message: '오너클랜 발주가 진행 중입니다. 잠시 후 다시 시도하세요.' },
}

const areOrderNos = listOf(text)

/**
 * A person buys by hand what the automatic orders may be about to buy. From then on the order is theirs, also when the
 * purchase fails. Arguments that make no sense are the action's own to refuse.
 */
export const placedByHand =
  (services: Pick<Services, 'ordering' | 'autoOrder'>, place: Action): Action =>
  async (...args) => {
    const [storeId, orderNo, productOrderNos] = args
    const { ordering, autoOrder } = services
    if (ordering !== undefined && text(storeId) && text(orderNo) && areOrderNos(productOrderNos)) {
      if (ordering.isBusy()) return BUSY
      autoOrder?.manual(storeId, orderNo, productOrderNos)
    }
    return place(...args)
  }
