/*
 * Turns lists of setting places into Korean notices for the seller, one for switches left off and
 * one for changes taken back. Both builders take the body from `noticeOf` and add their own id and
 * title. The table of names serves the list and the advice alike, and its type demands an entry
 * for every key a `SettingPlace` can have.
 */
import type { SettingPlace } from '../../shared/account/settings-merge'
import type { LocalNotice } from '../../shared/notices/notice-record'

const ORDERS = '주문 설정'
const PRODUCTS = '상품관리'
const STORE = '스토어 설정'

/** What the seller calls a setting, and where it is changed. */
const NAMES: Readonly<Record<SettingPlace['key'], readonly [name: string, place: string]>> = {
  autoInvoiceDefault: ['자동 송장', ORDERS],
  autoInvoiceStores: ['자동 송장', ORDERS],
  autoCancelDefault: ['자동 취소', ORDERS],
  autoCancelStores: ['자동 취소', ORDERS],
  autoOrderStores: ['자동 발주', ORDERS],
  orderKakaoNotify: ['주문 카카오톡 알림', ORDERS],
  autoFillStores: ['자동 채우기', PRODUCTS],
  autoFillPaused: ['자동 채우기', PRODUCTS],
  autoRotateStores: ['정기 교체', PRODUCTS],
  tossInspectingGate: ['토스 검수 중 상품 한도', PRODUCTS],
  inquiryKakaoNotify: ['문의 카카오톡 알림', '문의 설정'],
  inquiryQuickReplies: ['답변 템플릿', '문의관리'],
  tossTemplates: ['토스 배송·반품 양식', STORE],
  naverAddresses: ['스마트스토어 출고지·반품지', STORE],
  st11Delivery: ['11번가 출고지·반품지', STORE],
  autoContractReports: ['화면 변경 자동 보고', '앱 설정'],
}

/**
 * Keys can share a screen: `autoInvoiceStores` with `autoFillStores` gives 주문 설정·상품관리, but two
 * order keys give 주문 설정 once.
 */
const placesOf = (what: readonly SettingPlace[]) =>
  [...new Set(what.map(({ key }) => NAMES[key][1]))].join('·')

interface NoticeContext {
  titleOf: (storeId: string) => string | undefined
  /**
   * Part of the id too, so two notices of one kind with the same time share an id.
   */
  now: number
}

/** Tells what has stayed off because another computer had switched it off. */
export const keptOffNotice = (what: readonly SettingPlace[], context: NoticeContext): LocalNotice => ({
  ...noticeOf(what, context, `다시 켜려면 ${placesOf(what)}에서 켜세요.`),
  notificationId: `settings-kept-off:${context.now}`,
  title: '다른 PC에서 끈 설정은 꺼진 채로 두었습니다',
})

/** The seller has seen the change as saved. */
export const refusedNotice = (what: readonly SettingPlace[], context: NoticeContext): LocalNotice => ({
  ...noticeOf(what, context, `${placesOf(what)}에서 지금 값을 확인하고 다시 바꾸세요.`),
  notificationId: `settings-refused:${context.now}`,
  title: '서버가 받지 않은 설정 변경을 되돌렸습니다',
})

function noticeOf(what: readonly SettingPlace[], { titleOf, now }: NoticeContext, advice: string) {
  // `autoCancelStores` for a store titled A becomes "자동 취소 · A". Without a title the store id is
  // shown, and equal lines are merged below.
  const lines = what.map(({ key, storeId }) =>
    [NAMES[key][0], ...(storeId === undefined ? [] : [titleOf(storeId) ?? storeId])].join(' · '),
  )
  return {
    createdAt: now,
    handler: 'human',
    type: 'settings',
    body: `${[...new Set(lines)].join(', ')} — ${advice}`,
  } as const
}
