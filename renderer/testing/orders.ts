import type { StoreListRow } from '../../shared/account/store-record'
import type { OrderCategory, OrderLine, OrderSection } from '../../shared/orders/order-line'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import type { OwnerclanMatchState } from '../../shared/ownerclan/match-record'

type Row = [
  product: string,
  option: string,
  quantity: number,
  receiver: string,
  amount: number,
  status: string,
  category: OrderCategory,
  section: OrderSection,
  dueInDays: number,
  supplier: OwnerclanMatchState,
]

const rows: Row[] = [
  [
    '충전식 전동드릴 세트 12V 가정용 임팩트 겸용',
    '본체+배터리 2개',
    1,
    '전우치',
    64800,
    'PAYED',
    '송장등록대기',
    'action',
    -1,
    'ordered',
  ],
  ['극세사 차량용 세차 타월 10장', '그레이', 2, '박흥부', 23800, 'PAYED', '취소요청', 'claim', 0, 'ordered'],
  [
    '접이식 빨래건조대 3단 와이드 이불 겸용',
    '색상: 화이트',
    1,
    '이몽룡',
    32900,
    'PAYED',
    '송장등록대기',
    'action',
    0,
    'ordered',
  ],
  ['규조토 발매트 대형', '라이트그레이', 4, '성춘향', 71600, 'PAYED', '발주대기', 'action', 1, 'not-ordered'],
  ['내열유리 밀폐용기 5종 세트', '', 1, '심학규', 38500, 'PAYED', '신규주문', 'action', 1, 'suspect'],
  [
    '원목 캠핑 선반 3단 접이식 우드 쉘프',
    '우드 / 대형',
    1,
    '양소유',
    89000,
    'PAYED',
    '신규주문',
    'action',
    1,
    'not-ordered',
  ],
  ['LED 무드등 충전식 미니', '웜화이트', 2, '옹고집', 27600, 'PAYED', '발주완료', 'action', 1, 'ordered'],
  [
    '스테인리스 보온 텀블러 500ml 손잡이형',
    '블랙',
    2,
    '허생',
    35800,
    'PAYED',
    '발주대기',
    'action',
    2,
    'not-ordered',
  ],
  ['자석 화이트보드 A3', '펜 4색 포함', 1, '이춘풍', 18900, 'DELIVERING', '배송중', 'done', 2, 'ordered'],
  ['논슬립 옷걸이 30개', '아이보리', 1, '변학도', 16900, 'DELIVERED', '배송완료', 'done', 2, 'ordered'],
  [
    '욕실 수납 선반 코너형 무타공',
    '2단',
    1,
    '배비장',
    24500,
    'PURCHASE_DECIDED',
    '구매확정',
    'done',
    2,
    'ordered',
  ],
]

const HOUR = 3_600_000
const DAY = 24 * HOUR

/** A morning's orders, spread over the stores. Repeated as often as `count` asks. */
export function someOrders(stores: readonly StoreListRow[], count = rows.length): OrdersSnapshot {
  const now = Date.now()
  const line = (_: unknown, index: number): OrderLine[] => {
    const row = rows[index % rows.length]
    const store = stores[(index * 3) % stores.length]
    if (row === undefined || store === undefined) return []
    const [productName, option, quantity, receiverName, amount, productOrderStatus, category, section] = row
    const [dueInDays, state] = [row[8], row[9]]
    const orderNo = String(2026030800000000 + index * 1117)
    return [
      {
        storeId: store.storeId,
        storeTitle: store.title,
        orderNo,
        productOrderNo: `${orderNo}1`,
        orderedAt: now - (index % 60) * 5 * HOUR,
        paidAt: now - (index % 60) * 5 * HOUR,
        dispatchDueAt: now + dueInDays * DAY,
        productName,
        ...(option ? { option } : {}),
        quantity,
        ordererName: receiverName,
        receiverName,
        sellerProductCode: `QV_W4K7M${index}P`,
        productOrderStatus,
        ...(section === 'claim' ? { claimStatus: 'CANCEL_REQUEST', claimReason: '단순 변심' } : {}),
        amount,
        settlementAmount: Math.round(amount * 0.94),
        category,
        section,
        ownerclan: { state, linkCount: state === 'ordered' ? 1 : 0 },
      },
    ]
  }
  return {
    running: false,
    lookbackDays: 30,
    stores: stores.map(({ storeId, title }) => ({
      storeId,
      title,
      state: 'ok',
      collectedAt: now,
      ownerclan: { state: 'ok' },
    })),
    orders: Array.from({ length: count }, line).flat(),
    manualOnly: false,
    collectedAt: now,
    nextRunAt: now + HOUR,
  }
}
