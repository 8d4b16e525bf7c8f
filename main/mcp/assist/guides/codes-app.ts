/*
 * Holds ready-made advice for log codes in three tables: the application's own failures, failed
 * requests, and ordinary events that explain failures. Codes that mean the same to the seller
 * point to one guide object, from here or from the shared guides, so editing it changes the advice
 * for each of them. Keys must be the logged codes in upper case, because a lookup asked for by an
 * agent is converted to upper case first. The last table matters beyond its texts: the diagnostics
 * view keeps an info entry only if its code has a guide.
 */
import { advice, RECOLLECT, RESTART_APP, type CodeGuides, NOTHING_TO_DO } from './guide'
import { agent, appFile, appInternal, mcp, requestFailed } from './shared-guides'

/**
 * One guide for BROWSER_DIED, PAGE_CRASHED and WINDOW_NOT_OPENED, so its wording has to hold for
 * all three. It has to be declared before the table, which reads the constant while it is being
 * built. Nobody has to act at first, hence 'wait'; the steps and the report text cover the case
 * that it keeps happening after an update.
 */
const browserCrash = advice(
  'wait',
  '브라우저 비정상 종료',
  '코벨라 화면과 판매자센터 작업에 쓰는 브라우저가 갑자기 종료됐습니다. 코벨라가 브라우저와 화면을 저절로 다시 열고, 끊긴 수집과 자동 처리는 다음 차례에 이어 갑니다.',
  [
    RECOLLECT,
    '자주 일어나면 Chrome, Edge 또는 Chromium을 최신 버전으로 업데이트하고 컴퓨터를 다시 시작합니다.',
  ],
  '업데이트한 뒤에도 하루에 여러 번 일어나면 신고해 주세요.',
)

/** The application itself. */
export const appCodes: CodeGuides = {
  LOGIN_ITEM_FAILED: advice(
    'user',
    '컴퓨터 시작 시 자동 실행 등록 실패',
    '컴퓨터를 켤 때 코벨라가 함께 켜지도록 등록하지 못했습니다. 컴퓨터를 다시 켜면 코벨라가 꺼져 있을 수 있습니다.',
    [
      '「앱 설정」 → 「실행·전원」에서 「컴퓨터를 켜면 코벨라 자동 실행」을 껐다가 다시 켭니다.',
      '맥에서는 시스템 설정의 로그인 항목에 코벨라가 허용돼 있는지 봅니다.',
    ],
    '다시 켠 뒤에도 같은 오류가 나면 신고해 주세요.',
  ),
  BROWSER_DIED: browserCrash,
  PAGE_CRASHED: browserCrash,
  WINDOW_NOT_OPENED: browserCrash,
  LISTENER_FAILED: appInternal,
  CACHE_WRITE_FAILED: appInternal,
  CACHE_READ_FAILED: appInternal,
  REFRESH_FAILED: appInternal,
  FINISH_FAILED: appInternal,
  IDLE_TASKS_FAILED: appInternal,
  FILE_UNREADABLE: appFile,
  FILE_DAMAGED: appFile,
  FILE_NOT_WRITTEN: appFile,
  MCP_HANDLER_ERROR: mcp,
  MCP_REQUEST_FAILED: mcp,
  MCP_START_FAILED: advice(
    'user',
    'AI 연결(MCP) 시작 실패',
    '이 컴퓨터에 AI가 접속할 통로를 열지 못했습니다. 다른 프로그램이 같은 포트를 쓰고 있을 수 있습니다. 바깥의 AI와 AI 도우미가 코벨라를 쓰지 못할 수 있습니다.',
    [
      '「앱 설정」의 「외부 연동」에서 AI 연결 스위치를 껐다가 다시 켭니다.',
      '포트가 겹친다고 나오면 「고급 설정」에서 「포트」를 다른 숫자로 바꿉니다. 그 뒤 AI 쪽 설정을 다시 해야 합니다.',
      RESTART_APP,
    ],
    '포트를 바꾸고 다시 켜도 열리지 않으면 신고해 주세요.',
  ),
  AGENT_SEND_FAILED: agent,
  AGENT_TURN_FAILED: agent,
}

/** Requests that fail for many reasons: the class that was logged with them says more. */
export const requestCodes: CodeGuides = {
  REQUEST_FAILED: requestFailed,
  HTTP_FAILED: requestFailed,
  COLLECT_FAILED: advice(
    'wait',
    '주문 수집 실패',
    '판매자센터에서 주문을 가져오지 못했습니다. 로그인, 인터넷 연결, 센터 오류 가운데 무엇 때문인지는 메시지와 분류(cls)로 알 수 있습니다. 저절로 다시 시도합니다.',
    [
      '「앱 상태」의 「스토어별」에서 그 스토어를 봅니다. 「로그인 필요」라고 나오면 「로그인」을 누릅니다.',
      RECOLLECT,
    ],
    '로그인돼 있고 인터넷도 되는데 몇 시간 넘게 실패하면 신고해 주세요.',
  ),
  DETAIL_FAILED: advice(
    'wait',
    '상품 상세 조회 실패',
    '11번가 주문에 든 상품의 자세한 정보를 읽지 못했습니다. 주문은 그대로 가져왔고, 다음 수집 때 다시 읽습니다.',
    [RECOLLECT],
    '같은 주문의 상품 정보가 계속 비어 있으면 신고해 주세요.',
  ),
  SALES_FAILED: advice(
    'wait',
    '매출 조회 실패',
    '판매자센터에서 매출 통계를 읽지 못했습니다. 주문 처리에는 영향이 없습니다.',
    ['그 스토어가 로그인돼 있는지 보고, 조금 뒤 다시 물어봅니다.'],
    '로그인돼 있는데 하루 넘게 매출을 읽지 못하면 신고해 주세요.',
  ),
  TOSS_ORDER_COUNT_FAILED: advice(
    'wait',
    '토스 판매건수 조회 실패',
    '토스쇼핑 매출은 읽었지만 판매건수는 세지 못했습니다. 매출 금액은 맞습니다.',
    ['조금 뒤 다시 물어봅니다.'],
    '하루 넘게 판매건수가 나오지 않으면 신고해 주세요.',
  ),
  PREFETCH_FAILED: advice(
    'wait',
    '상품 묶음 조회 실패',
    '여러 상품을 한꺼번에 찾지 못해 하나씩 찾습니다. 조금 느려질 뿐 반영은 됩니다.',
    [NOTHING_TO_DO],
    '품절이나 가격이 몇 시간 넘게 반영되지 않으면 신고해 주세요.',
  ),
  TOSS_TEMPLATE_FETCH_FAILED: requestFailed,
  TOSS_OPTION_ADD_REJECTED: advice(
    'user',
    '토스 옵션 추가 거절',
    '오너클랜에 새로 생긴 옵션을 토스쇼핑이 받아주지 않았습니다. 이미 있던 옵션의 가격과 재고는 반영됩니다.',
    ['새 옵션도 팔려면 토스쇼핑 파트너스에서 그 상품에 직접 추가합니다.'],
    '센터에서는 추가되는데 코벨라에서만 거절되면 신고해 주세요.',
  ),
}

/** No failures, but they explain some. */
export const ordinaryCodes: CodeGuides = {
  SUSPEND: advice(
    'wait',
    '컴퓨터 잠자기',
    '컴퓨터가 잠자기에 들어갔습니다. 그동안 수집과 자동 처리가 멈추고, 깨어난 직후에는 연결 오류가 날 수 있습니다.',
    ['자동 처리를 이어 가려면 「앱 설정」 → 「실행·전원」에서 「컴퓨터 절전 방지」를 켭니다.'],
    '신고할 일이 아닙니다.',
  ),
  RESUME: advice(
    'wait',
    '컴퓨터 깨어남',
    '컴퓨터가 잠자기에서 깨어났습니다. 몇 분 동안 연결 오류가 날 수 있고, 곧 저절로 다시 시도합니다.',
    [NOTHING_TO_DO],
    '신고할 일이 아닙니다.',
  ),
}
