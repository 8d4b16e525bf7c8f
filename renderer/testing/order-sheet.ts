import type { OrderLine, OrderSheet } from '../../shared/orders/order-line'

/** The receiver of an order, as the main process returns it. */
export function someSheet(orders: readonly OrderLine[], storeId: string, orderNo: string): OrderSheet {
  const lines = orders.filter((line) => line.storeId === storeId && line.orderNo === orderNo)
  return {
    storeId,
    orderNo,
    receiverName: lines[0]?.receiverName ?? '이몽룡',
    receiverTelNo1: '010-1234-5678',
    receiverTelNo2: '',
    receiverZipCode: '04524',
    receiverIntegratedAddress: '',
    receiverDisplayBaseAddress: '서울특별시 중구 세종대로 110',
    receiverDisplayDetailAddress: '달빛아파트 103동 1204호',
    productOrderMemo: '부재 시 경비실에 맡겨 주세요. 도착하기 전에 꼭 전화 부탁드립니다.',
    individualCustomUniqueCode: '',
    products: lines.map(({ productOrderNo, productName, option = '', quantity, sellerProductCode = '' }) => ({
      productOrderNo,
      productName,
      option,
      quantity,
      sellerProductCode,
    })),
  }
}
