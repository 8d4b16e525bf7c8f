import type { OrderLine } from './order-line'

const SHIPPED = new Set(['DELIVERING', 'DELIVERED', 'PURCHASE_DECIDED'])

/** The marketplace counts the line as sent. */
export const isShipped = ({ productOrderStatus }: Pick<OrderLine, 'productOrderStatus'>): boolean =>
  SHIPPED.has(productOrderStatus)

/** The goods come back, or shall be exchanged. Such a line may get onto the board weeks after its order. */
export const isComingBack = (line: Pick<OrderLine, 'productOrderStatus' | 'section'>): boolean =>
  line.section === 'claim' && isShipped(line)

/** The courier has the parcel, or has brought it. The marketplace may not count the line as sent yet. */
export const isWithCourier = ({ deliveryOrderStatus }: Pick<OrderLine, 'deliveryOrderStatus'>): boolean =>
  deliveryOrderStatus === 'DELIVERING' || deliveryOrderStatus === 'DELIVERED'
