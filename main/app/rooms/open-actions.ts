import type { MarketArea } from '../../../shared/market/marketplace'
import { diag } from '../../diagnostics/diag'
import type { Market } from '../../market/market'
import { OrderActions, type OrderActionsDeps } from '../../market/orders/order-actions'
import { actionsByStore } from '../../orders/actions'
import { approvedByHand } from '../../orders/approved-by-hand'
import type { StoreList } from '../../stores/store-list'
import type { AppContext } from '../app-context'
import type { Markets } from '../markets'
import type { Orders } from './open-orders'
import type { Ownerclan } from './open-ownerclan'
import type { RoomHandlers } from '../room-handlers'

export type Actions = ReturnType<typeof openActions>

interface ActionsOptions {
  orders: Orders
  stores: StoreList
  markets: Markets
  ownerclan: Ownerclan
}

/** Which of them needs the same of a center. */
const automations = { confirm: 'auto-order', dispatch: 'auto-invoice', cancel: 'auto-cancel' } as const

/** What the seller and the automations do with orders. */
export function openActions(
  { clock }: AppContext,
  { orders, stores, markets: { naver, toss, st11 }, ownerclan }: ActionsOptions,
) {
  const { collector, sent } = orders
  const actionsFor = (automatic?: OrderActionsDeps['automatic']) => {
    const actionsIn = ({ orderCenter: center }: Market, area: MarketArea) =>
      new OrderActions({
        center,
        orders: collector,
        sent,
        isTry: (action) => diag.isTry(area, automations[action]),
        automatic,
      })
    return actionsByStore({
      listStores: stores.storesForWork,
      markets: {
        naver: actionsIn(naver, 'smartstore'),
        toss: actionsIn(toss, 'toss'),
        st11: actionsIn(st11, 'st11'),
      },
    })
  }
  const actions = actionsFor()
  const { ordering, purchases } = ownerclan.services
  const approveCancel = approvedByHand(
    {
      clock,
      getStore: stores.get,
      snapshot: collector.getOrdersSnapshot,
      refreshLater: collector.refreshStoreOrdersLater,
      status: purchases.status,
      mayBeBought: (...order) => ordering().mayBeBought(...order),
    },
    actions.approveCancel,
  )
  return {
    /** For the automations. */
    automatic: actionsFor(sent),
    handlers: { actions: { ...actions, approveCancel } } satisfies RoomHandlers,
  }
}
