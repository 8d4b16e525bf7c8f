import type { AppContext } from '../app-context'
import type { RoomHandlers } from '../room-handlers'

/** What the page learns of rooms that are not built: there are no updates, no KakaoTalk, and no work on products. */
export function emptyAnswers({ shell }: AppContext) {
  const updates = () => ({
    currentVersion: shell.app.info.version,
    status: 'dev' as const,
    message: '개발 실행에서는 업데이트를 확인하지 않습니다',
  })
  return {
    handlers: {
      updates: { get: updates, check: updates },
      kakao: { status: () => ({ available: false }) },
      productRegistration: { get: () => undefined },
      productDeletion: { get: () => undefined },
    } satisfies RoomHandlers,
  }
}
