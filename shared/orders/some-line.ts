import { classifyOrderLine } from './order-category'
import type { OrderLine } from './order-line'

/** For tests: returns a paid line with the given changes. */
export function someLine(change: Partial<OrderLine> = {}): OrderLine {
  const read = {
    storeId: 's',
    storeTitle: '달토끼상점',
    orderNo: '1',
    productOrderNo: '11',
    orderedAt: 1,
    productName: '보온 텀블러',
    quantity: 1,
    productOrderStatus: 'PAYED',
    ...change,
  }
  return { ...read, ...classifyOrderLine(read), ...change }
}
