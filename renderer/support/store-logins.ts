import { ask } from '../ui/bridge'

/** Logs stores in from the status page and reads their orders and inquiries afterwards. `changed` redraws. */
export function storeLogins(isCurrent: () => boolean, changed: () => void) {
  const running = new Set<string>()
  /** What the last attempt has left to say, by store. */
  const notices = new Map<string, string>()

  async function attempt(storeId: string, title: string): Promise<string> {
    const answer = await ask(kovela.smartstore.login(storeId, title))
    if (!isCurrent()) return ''
    if (!answer.ok) return answer.error.message
    if (answer.data.state !== 'logged-in') {
      return answer.data.message || '로그인을 완료하지 못했습니다. 스토어 설정에서 계정을 확인해 주세요.'
    }
    const answers = await Promise.all([
      ask(kovela.orders.refreshStoreOrders(storeId)),
      ask(kovela.inquiries.refresh(storeId)),
    ])
    return answers.flatMap((one) => (one.ok ? [] : [one.error.message])).join(' · ')
  }

  return {
    isRunning: (storeId: string) => running.has(storeId),
    noticeOf: (storeId: string) => notices.get(storeId),
    async logIn(storeId: string, title: string) {
      if (running.has(storeId)) return
      running.add(storeId)
      notices.delete(storeId)
      changed()
      const notice = await attempt(storeId, title)
      running.delete(storeId)
      if (notice) notices.set(storeId, notice)
      changed()
    },
  }
}
