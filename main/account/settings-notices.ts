import type { SettingPlace } from '../../shared/account/settings-merge'
import type { LocalNotice } from '../../shared/notices/notice-record'

/** What the seller calls a setting, and the page whose settings have it. */
const NAMES: Partial<Record<SettingPlace['key'], readonly [name: string, page: string]>> = {
  autoInvoiceDefault: ['자동 송장', '주문관리'],
  autoInvoiceStores: ['자동 송장', '주문관리'],
  autoCancelDefault: ['자동 취소', '주문관리'],
  autoCancelStores: ['자동 취소', '주문관리'],
  autoOrderStores: ['자동 발주', '주문관리'],
  autoFillStores: ['자동 채우기', '상품관리'],
  autoFillPaused: ['자동 채우기', '상품관리'],
  autoRotateStores: ['정기 교체', '상품관리'],
  orderKakaoNotify: ['주문 카카오톡 알림', '주문관리'],
  inquiryKakaoNotify: ['문의 카카오톡 알림', '문의관리'],
}

/** The pages whose settings have these. */
const pagesOf = (what: readonly SettingPlace[]) =>
  [...new Set(what.flatMap(({ key }) => NAMES[key]?.[1] ?? []))].join('·')

interface NoticeContext {
  titleOf: (storeId: string) => string | undefined
  now: number
}

/** Tells what has stayed off because another computer had switched it off. */
export const keptOffNotice = (what: readonly SettingPlace[], context: NoticeContext): LocalNotice => ({
  ...noticeOf(what, context, `다시 켜려면 ${pagesOf(what)}의 설정에서 켜세요.`),
  notificationId: `settings-kept-off:${context.now}`,
  title: '다른 PC에서 끈 설정은 꺼진 채로 두었습니다',
})

/** The seller has seen the change as saved. */
export const refusedNotice = (what: readonly SettingPlace[], context: NoticeContext): LocalNotice => ({
  ...noticeOf(what, context, '설정에서 지금 값을 확인하고 다시 바꾸세요.'),
  notificationId: `settings-refused:${context.now}`,
  title: '서버가 받지 않은 설정 변경을 되돌렸습니다',
})

function noticeOf(what: readonly SettingPlace[], { titleOf, now }: NoticeContext, advice: string) {
  const lines = what.map(({ key, storeId }) =>
    [NAMES[key]?.[0] ?? '설정', ...(storeId === undefined ? [] : [titleOf(storeId) ?? storeId])].join(' · '),
  )
  return {
    createdAt: now,
    handler: 'human',
    type: 'settings',
    body: `${[...new Set(lines)].join(', ')} — ${advice}`,
  } as const
}
