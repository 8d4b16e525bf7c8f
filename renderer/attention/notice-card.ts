import type { InboxNotice } from '../../shared/notices/notice-record'
import { element } from '../ui/elements'
import type { DrawerActions } from './drawer-actions'

/** One notice of the inbox. */
export function noticeCard(
  notice: InboxNotice,
  actions: DrawerActions,
  store: string | undefined,
  /** The notice is about an update that only needs a restart. */
  isRestart: boolean,
): HTMLElement {
  const { notificationId: id, title, body, createdAt, read, unsupported } = notice
  const card = element('article', undefined, read ? 'attention-card notice read' : 'attention-card notice')
  const words = element('div', undefined, 'words')
  if (store) words.append(element('p', store, 'muted small-text'))
  words.append(
    element('h4', title),
    element('p', body, 'text'),
    element('p', new Date(createdAt).toLocaleString('ko-KR'), 'muted small-text digits'),
  )
  if (unsupported) {
    words.append(element('p', '자동으로 처리할 수 없는 알림입니다. 직접 확인하세요', 'caution'))
  }
  const buttons = element('div', undefined, 'buttons in-row')
  if (isRestart) {
    buttons.append(actions.button('지금 재시작', 'restart', () => kovela.updates.restart()))
  }
  if (!read) {
    const made = actions.button('읽음', `read:${id}`, () => kovela.notifications.read(id))
    made.classList.add('quiet')
    made.ariaLabel = `읽음 — ${title}`
    buttons.append(made)
  }
  card.append(words, buttons)
  return card
}
