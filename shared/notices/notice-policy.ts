import { orderNoticePolicy } from '../stores/order-settings'
import type { AppSettings, NotifyLevel } from '../account/settings-record'
import type { LocalNotice } from './notice-record'

/** Whether a notice is shown in the notification centre, and as a popup on the desktop. */
interface NoticePolicy {
  inbox: boolean
  popup: boolean
}

export const inquiryNotifyAllows = (level: NotifyLevel, kind: 'new' | 'overdue'): boolean =>
  level === 'all' || (level === 'important' && kind === 'overdue')

export function appNoticePolicy(
  settings: AppSettings,
  notice: Pick<LocalNotice, 'type' | 'orderSeverity' | 'inquirySeverity'>,
): NoticePolicy {
  if (notice.type !== 'inquiry') return orderNoticePolicy(settings.orderAppNotify, notice)
  const kind = notice.inquirySeverity === 'important' ? 'overdue' : 'new'
  const allowed = inquiryNotifyAllows(settings.inquiryAppNotify, kind)
  return { inbox: allowed, popup: allowed }
}
