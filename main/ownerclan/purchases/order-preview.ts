import type { OrderLine } from '../../../shared/orders/order-line'
import { OwnerclanOrderError } from '../../../shared/ownerclan/order-error'
import type { BuiltOrderInput } from '../../../shared/ownerclan/order-input'
import type { OwnerclanOrderPreview } from '../../../shared/ownerclan/order-results'
import type { OwnerclanSimulation } from '../../../shared/ownerclan/purchase-record'

/** What a simulated purchase costs and earns. */
export function previewOf(
  { input, resolvedOptions }: BuiltOrderInput,
  { itemAmounts, shippingAmount, extraShippingFeeExists }: OwnerclanSimulation,
  lines: readonly OrderLine[],
  minMarginRate = 0,
): OwnerclanOrderPreview {
  // The supplier splits an order and tells the parts in an order of its own.
  const left = [...itemAmounts]
  const amounts = input.products.map(({ itemKey }, index) => {
    const at = left.findIndex((amount) => amount.itemKey === itemKey)
    const [found] = at < 0 ? [] : left.splice(at, 1)
    const productOrderNo = resolvedOptions[index]?.productOrderNo
    if (found === undefined || productOrderNo === undefined) throw unpaired()
    return { ...found, productOrderNo }
  })
  if (left.length > 0) throw unpaired()

  const cost = amounts.reduce((sum, { amount }) => sum + amount, shippingAmount)
  const settled = lines.map(({ settlementAmount }) => settlementAmount ?? Number.NaN)
  const settlement = settled.reduce((sum, amount) => sum + amount, 0)
  const known = Number.isFinite(settlement)
  const margin = settlement - cost
  const marginRate = known && settlement > 0 ? (margin / settlement) * 100 : undefined
  return {
    itemAmounts: amounts,
    shippingAmount,
    extraShippingFeeExists,
    cost,
    ...(known && { settlement, margin }),
    ...(marginRate !== undefined && { marginRate }),
    belowMinMargin: marginRate !== undefined && marginRate < minMarginRate,
    resolvedOptions,
    warnings: [],
  }
}

const unpaired = () =>
  new OwnerclanOrderError('OC_SIMULATION', '오너클랜 상품별 원가 응답이 주문상품과 일치하지 않습니다.')
