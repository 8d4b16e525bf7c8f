/** Who has to act: the seller, the maker, or nobody but time. */
export type GuideWho = 'user' | 'kovela' | 'wait'

/** What a situation means and what the seller does about it, written so that an agent can pass it on as it is. */
export interface TroubleshootingGuide {
  title: string
  who: GuideWho
  meaning: string
  /** One action each. Names on the screen stand in 「」, exactly as the screen shows them. */
  steps: readonly string[]
  /** When the seller should send an error report. */
  report: string
}

export const advice = (
  who: GuideWho,
  title: string,
  meaning: string,
  steps: readonly string[],
  report: string,
): TroubleshootingGuide => ({ title, who, meaning, steps, report })

/** By the code of a log entry. */
export type CodeGuides = Readonly<Record<string, TroubleshootingGuide>>

/* Steps that several guides have. */

export const NOTHING_TO_DO = '따로 하실 일은 없습니다.'
export const OPEN_STATUS = '왼쪽 아래 「앱 설정」의 「앱 상태(진단)」에서 「앱 상태 보기」를 누릅니다.'
export const RESUME =
  '「앱 상태」 맨 위 「멈춤 · …」 카드에서 「다시 시작」을 누릅니다. 창 위쪽에 뜬 알림줄의 「다시 시작」도 같습니다.'
export const REPORT =
  '화면 오른쪽 위 「오류 신고」를 누르고 무슨 일이 있었는지 적어 보냅니다. 진단 자료는 저절로 함께 갑니다.'
export const OPEN_STORE = '왼쪽 메뉴 「스토어」 아래에서 그 스토어를 눌러 설정 화면을 엽니다.'
export const OPEN_TODO =
  '화면 오른쪽 위 「할 일」을 열고 남은 설정의 「설정하기」를 누릅니다. 입력할 곳으로 바로 이동합니다.'
export const CENTER_LOGIN =
  '「앱 상태」의 「스토어별」이나 「할 일」에서 그 스토어의 「로그인」을 눌러 판매자센터에 다시 로그인합니다.'
export const OPEN_ORDER_SETTINGS =
  '「주문관리」 화면의 「설정」을 누릅니다. 「앱 설정」 위쪽의 「주문 설정 열기」로도 열립니다.'
export const OWNERCLAN_ACCOUNT =
  '「오너클랜 계정」에서 「오너클랜 아이디」와 「오너클랜 비밀번호 변경」을 확인하고 「저장」한 뒤 「오너클랜 접속 테스트」를 누릅니다.'
export const RECOLLECT =
  '「주문관리」 위쪽의 새로고침(「지금 수집」)으로 주문을 다시 가져와 상태를 확인합니다.'
export const RESTART_APP =
  '코벨라를 완전히 껐다가 다시 켭니다. 창을 닫는 것으로는 부족하고, 트레이(맥은 메뉴 막대) 아이콘에서 ‘종료’를 눌러야 합니다.'
export const MANUAL_OK =
  '자동 처리가 멈춘 동안에도 「주문관리」와 「상품관리」에서 직접 하는 일, 판매자센터에서 하는 일은 그대로 할 수 있습니다.'
