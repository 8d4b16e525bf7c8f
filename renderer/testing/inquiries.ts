import type { StoreListRow } from '../../shared/stores/store-record'
import type { InquiriesSnapshot, Inquiry } from '../../shared/inquiries/inquiry-record'
import { HOUR } from '../../shared/base/time'

const questions: [category: Inquiry['category'], product: string, writer: string, question: string][] = [
  [
    '배송',
    '접이식 빨래건조대 3단 와이드',
    'mong****',
    '오늘 주문하면 언제 받을 수 있나요? 금요일 전에 필요합니다.',
  ],
  ['상품문의', '규조토 발매트 대형', 'chun****', '물세탁이 되나요?'],
  ['교환', '논슬립 옷걸이 30개', 'byun****', '색상이 다르게 왔어요. 아이보리로 바꿔 주세요.'],
  ['상품', 'LED 무드등 충전식 미니', 'ong*****', '충전 단자가 C타입인가요?'],
]

export function someInquiries(stores: readonly StoreListRow[]): InquiriesSnapshot {
  const now = Date.now()
  return {
    running: false,
    stores: stores.map(({ storeId, title }) => ({ storeId, title, state: 'ok', collectedAt: now })),
    inquiries: questions.flatMap(([category, productName, writer, question], index) => {
      const store = stores[index % stores.length]
      if (store === undefined) return []
      return {
        key: `inquiry-${index + 1}`,
        source: 'product',
        storeId: store.storeId,
        storeTitle: store.title,
        category,
        askedAt: now - (index + 1) * 3 * HOUR,
        waitingMs: (index + 1) * 3 * HOUR,
        writer,
        productName,
        productNo: String(8_800_100 + index),
        question,
      }
    }),
    manualOnly: false,
    collectedAt: now,
    nextRunAt: now + HOUR,
  }
}
