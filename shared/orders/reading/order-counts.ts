import type { OrderLine } from '../order-line'
import type { CenterOrderCounts } from '../snapshot'

/** Counts a store's orders from its lines, for marketplaces whose center gives no numbers of its own. */
export function orderCounts(lines: readonly OrderLine[], dispatchDelayCases = 0): CenterOrderCounts {
  const count = (isMeant: (line: OrderLine) => boolean) =>
    new Set(lines.filter(isMeant).map(({ orderNo }) => orderNo)).size
  const withStatus = (status: string) => count(({ productOrderStatus }) => productOrderStatus === status)
  const paid = (isConfirmed: boolean) =>
    count(
      ({ productOrderStatus, placingOrderAt, section }) =>
        productOrderStatus === 'PAYED' && section !== 'claim' && Boolean(placingOrderAt) === isConfirmed,
    )
  const claims = (type: string) =>
    count(({ section, claimStatus }) => section === 'claim' && claimStatus?.startsWith(type) === true)
  const collected = (type: string) => count(({ claimStatus }) => claimStatus === `${type}_COLLECTED`)
  return {
    newOrderCases: paid(false),
    deliveryPreparingCases: paid(true),
    deliveringCases: withStatus('DELIVERING'),
    deliveredCases: withStatus('DELIVERED'),
    purchaseCompletionCases: withStatus('PURCHASE_DECIDED'),
    cancelClaimCases: claims('CANCEL'),
    returnClaimCases: claims('RETURN'),
    returnCollectDoneCases: collected('RETURN'),
    exchangeClaimCases: claims('EXCHANGE'),
    exchangeCollectDoneCases: collected('EXCHANGE'),
    dispatchDelayCases,
    // Nothing tells these.
    paymentWaitCases: 0,
    todayDispatchCases: 0,
    preOrderCases: 0,
    orderingDelayCases: 0,
    cancelClaimDelayCases: 0,
    returnClaimDelayCases: 0,
    exchangeClaimDelayCases: 0,
  }
}
