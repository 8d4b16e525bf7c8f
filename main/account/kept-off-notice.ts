import type { KeptOff } from '../../shared/account/settings-merge'
import type { LocalNotice } from '../../shared/notices/notice-record'

const NAMES: Partial<Record<KeptOff['key'], string>> = {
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

/** Tells what has stayed off because another computer had switched it off. */
export function keptOffNotice(
  what: readonly KeptOff[],
  { titleOf, now }: { titleOf: (storeId: string) => string | undefined; now: number },
): LocalNotice {
  const lines = what.map(({ key, storeId }) =>
    [NAMES[key] ?? '설정', ...(storeId === undefined ? [] : [titleOf(storeId) ?? storeId])].join(' · '),
  )
  return {
    notificationId: `settings-kept-off:${now}`,
    createdAt: now,
    handler: 'human',
    type: 'settings',
    title: '다른 PC에서 끈 설정은 꺼진 채로 두었습니다',
    body: `${[...new Set(lines)].join(', ')} — 다시 켜려면 설정에서 켜세요.`,
  }
}
