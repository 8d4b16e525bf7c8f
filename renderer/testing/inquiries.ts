import type { AnsweredInquiries, InquiriesSnapshot, Inquiry } from '../../shared/inquiries/inquiry-record'
import type { OrderLine } from '../../shared/orders/order-line'
import type { StoreListRow } from '../../shared/stores/store-record'
import { HOUR } from '../../shared/base/time'

type Asked = [category: Inquiry['category'], title: string, question: string, waitingHours: number]

const asked: readonly Asked[] = [
  [
    '교환',
    '색상이 다르게 왔어요',
    '아이보리로 주문했는데 그레이가 왔습니다.\n받은 제품은 포장도 뜯지 않았어요. 아이보리로 바꿔 주실 수 있나요?\n\n다음 주 화요일에 이사라서 그 전에 받았으면 합니다.',
    31,
  ],
  ['배송', '언제 받을 수 있나요?', '오늘 주문하면 언제 받을 수 있나요? 금요일 전에 꼭 필요합니다.', 9],
  ['상품문의', '물세탁이 되나요?', '물세탁이 되나요? 세탁기에 돌려도 되는지 궁금합니다.', 6],
  ['상품문의', '충전 단자', '충전 단자가 C타입인가요?', 3],
  ['반품', '반품 배송비', '단순 변심이면 반품 배송비가 얼마인가요?', 0.6],
  ['상품문의', '크기 문의', '가로 길이가 정확히 몇 cm인가요? 세탁기 옆 틈새에 넣으려고 합니다.', 0.2],
]
const writers = ['mong****', 'chun****', 'byun****', 'ong*****', 'heo****', 'simcheong****']

/** Inquiries of these stores, the longest wait first. Each is about one of the orders. */
export function someInquiries(
  stores: readonly StoreListRow[],
  orders: readonly OrderLine[] = [],
  count = asked.length,
): InquiriesSnapshot {
  const now = Date.now()
  const inquiries = Array.from({ length: stores.length === 0 ? 0 : count }, (_, index): Inquiry => {
    const [category, title, question, waitingHours] = asked[index % asked.length]!
    const line = orders[index % Math.max(1, orders.length)]
    const store = stores.find(({ storeId }) => storeId === line?.storeId) ?? stores[index % stores.length]!
    const source = category === '상품문의' ? 'product' : 'customer'
    const waitingMs = (waitingHours + Math.floor(index / asked.length) * 0.02) * HOUR
    return {
      key: `${source}:${index + 1}`,
      source,
      storeId: store.storeId,
      storeTitle: store.title,
      category,
      askedAt: now - waitingMs,
      waitingMs,
      writer: writers[index % writers.length]!,
      productName: line?.productName ?? '접이식 빨래건조대 3단 와이드',
      productOption: line?.option,
      productNo: String(8_800_100 + index),
      productUrl: source === 'product' ? `https://shop.example.com/products/${8_800_100 + index}` : undefined,
      orderNo: source === 'customer' ? line?.orderNo : undefined,
      productOrderNo: source === 'customer' ? line?.productOrderNo : undefined,
      title,
      question,
    }
  })
  return {
    running: false,
    stores: stores.map(({ storeId, title }) => ({ storeId, title, state: 'ok', collectedAt: now })),
    inquiries,
    manualOnly: false,
    collectedAt: now,
    nextRunAt: now + HOUR,
  }
}

export function answeredInquiries(
  stores: readonly StoreListRow[],
  orders: readonly OrderLine[],
): AnsweredInquiries {
  const { inquiries, ...rest } = someInquiries(stores, orders)
  const answer = '안녕하세요, 고객님. 문의 주셔서 감사합니다.\n확인 후 바로 처리해 드리겠습니다.'
  return {
    ...rest,
    running: false,
    inquiries: inquiries.map((one) => ({ ...one, answer })),
    collectedAt: Date.now(),
  }
}
