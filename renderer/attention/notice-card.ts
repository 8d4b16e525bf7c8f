import type { InboxNotice } from '../../shared/notices/notice-record'
import type { UpdateState } from '../../shared/notices/update-state'
import { element } from '../ui/elements'
import type { DrawerActions } from './drawer-actions'

/** One notice of the inbox. */
export function noticeCard(
  notice: InboxNotice,
  actions: DrawerActions,
  labelOf: (storeId: string) => string,
  update?: UpdateState,
): HTMLElement {
  const { notificationId: id, storeId, title, body, createdAt, read, unsupported } = notice
  const card = element('article', undefined, read ? 'attention-card notice read' : 'attention-card notice')
  const words = element('div', undefined, 'words')
  if (storeId) words.append(element('p', labelOf(storeId), 'muted small-text'))
  words.append(
    element('h4', title),
    element('p', body, 'text'),
    element('p', new Date(createdAt).toLocaleString('ko-KR'), 'muted small-text digits'),
  )
  if (unsupported) {
    words.append(element('p', '지원하지 않는 작업 (unsupported) — 자동 처리하지 않았습니다', 'caution'))
  }
  const buttons = element('div', undefined, 'buttons in-row')
  if (update?.status === 'ready' && id === `app-update-ready:${update.version}`) {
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
