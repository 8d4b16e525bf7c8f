/** What the seller reads instead of the names of the tools. */
export const TOOL_LABELS = {
  get_overview: '현황 조회',
  list_todo: '할 일 목록',
  list_orders: '주문 목록',
  get_order: '주문 상세',
  get_order_status_counts: '주문 상태별 건수',
  get_products: '상품 현황',
  list_inquiries: '미답변 문의 목록',
  list_alerts: '알림 및 처리 필요 작업 목록',
  get_settings: '설정 조회',
  refresh_data: '데이터 다시 수집',
  get_sales: '매출 조회',
  list_toss_winner_candidates: '토스 위너가 후보',
  get_product_costs: '상품 원가·마진 조회',
  update_prices: '판매가 변경',
  set_soldout: '품절 처리',
  search_help: '사용법 찾기',
  get_help: '사용법 읽기',
  get_diagnostics: '앱 진단 조회',
  get_troubleshooting_guide: '문제 해결 안내',
  submit_error_report: '오류 신고 보내기',
  list_my_error_reports: '내 오류 신고 목록',
  get_error_report: '오류 신고 상세',
} as const

export type ToolName = keyof typeof TOOL_LABELS

const isTool = (name: string): name is ToolName => Object.hasOwn(TOOL_LABELS, name)

/** Returns the label of a tool as an agent names it, and any other name unchanged. */
export function toolLabel(name: string): string {
  const plain = name.replace(/^mcp__kovela__/, '')
  return isTool(plain) ? TOOL_LABELS[plain] : name
}

interface GuideGroup {
  title: string
  note?: string
  /** Questions that the seller may take over. */
  examples: string[]
}

export const AGENT_GUIDE: readonly GuideGroup[] = [
  {
    title: '현황·주문',
    examples: [
      '오늘 현황을 한눈에 정리해 줘',
      '아직 발주하지 않은 주문을 알려 줘',
      '주문번호 2026010512345678 자세히 보여 줘',
      '처리해야 할 알림이 있어?',
    ],
  },
  {
    title: '문의·상품',
    examples: [
      '답하지 않은 문의를 보여 줘',
      '스토어별 상품 수를 알려 줘',
      '자동 발주가 어느 스토어에 켜져 있어?',
    ],
  },
  { title: '매출', examples: ['최근 7일 매출을 알려 줘', '이번 달에 스토어별로 몇 건 팔렸어?'] },
  {
    title: '가격·마진',
    examples: ['토스 위너가로 맞출 만한 상품을 찾아 줘', 'W123456 원가와 마진을 알려 줘'],
  },
  {
    title: '변경',
    note: '실행하기 전에 앱이 확인 창을 보여 줍니다.',
    examples: ['W123456 판매가를 15,900원으로 바꿔 줘', 'W123456 품절 처리해 줘'],
  },
  {
    title: '사용법',
    examples: [
      '자동 발주는 어떻게 켜?',
      '카카오톡 알림 받는 번호는 어디서 바꿔?',
      '토스 배송·반품 템플릿은 어디서 골라?',
      '자동 채우기는 어떻게 켜?',
    ],
  },
  {
    title: '오류 분석',
    note: '앱의 진단 기록을 읽고 원인을 먼저 짐작해 드립니다.',
    examples: [
      '자동 발주가 왜 안 돼?',
      '앱 상태에 멈춤이 떴는데 어떻게 해?',
      'OC_ACCESS_DENIED가 무슨 뜻이야?',
    ],
  },
  {
    title: '오류 신고',
    note: '보내기 전에 앱이 실제로 보낼 내용을 확인 창에 보여 줍니다.',
    examples: [
      '주문 수집이 계속 실패한다고 오류 신고해 줘',
      '어제 보낸 신고는 어떻게 됐어?',
      '내 신고에 답변이 왔어?',
    ],
  },
  {
    title: '다시 수집',
    note: '평소에는 마지막으로 수집한 내용으로 답합니다.',
    examples: ['지금 주문을 다시 수집해 줘'],
  },
]

export const AGENT_GUIDE_LIMITS =
  '발주, 송장 등록, 문의 답변, 설정 변경은 대화로 할 수 없습니다. 설정을 바꾸는 방법을 물어보면 어느 화면에서 어떻게 하는지 알려 드립니다.'
