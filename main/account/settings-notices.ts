import type { SettingPlace } from '../../shared/account/settings-merge'
import type { LocalNotice } from '../../shared/notices/notice-record'

const NAMES: Partial<Record<SettingPlace['key'], string>> = {
  autoInvoiceDefault: '자동 송장',
  autoInvoiceStores: '자동 송장',
  autoCancelDefault: '자동 취소',
  autoCancelStores: '자동 취소',
  autoOrderStores: '자동 발주',
  autoFillStores: '자동 채우기',
  autoFillPaused: '자동 채우기',
  autoRotateStores: '정기 교체',
  orderKakaoNotify: '주문 카카오톡 알림',
  inquiryKakaoNotify: '문의 카카오톡 알림',
}

interface NoticeContext {
  titleOf: (storeId: string) => string | undefined
  now: number
}

/** Tells what has stayed off because another computer had switched it off. */
export const keptOffNotice = (what: readonly SettingPlace[], context: NoticeContext): LocalNotice => ({
  ...noticeOf(what, context, '다시 켜려면 설정에서 켜세요.'),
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
    [NAMES[key] ?? '설정', ...(storeId === undefined ? [] : [titleOf(storeId) ?? storeId])].join(' · '),
  )
  return {
    createdAt: now,
    handler: 'human',
    type: 'settings',
    body: `${[...new Set(lines)].join(', ')} — ${advice}`,
  } as const
}
