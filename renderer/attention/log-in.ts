import { ask } from '../ui/bridge'
import { toast } from '../ui/dialogs/toast'

/** Opens the login of a store, and tells the seller when it has ended in vain. Who has closed it knows that. */
export async function logIn(isCurrent: () => boolean, storeId: string, title = '') {
  const answer = await ask(kovela.smartstore.login(storeId, title))
  if (!isCurrent()) return
  if (!answer.ok) toast(answer)
  else if (answer.data.state === 'wrong-account' || answer.data.state === 'error') {
    const { message = '로그인을 완료하지 못했습니다.' } = answer.data
    toast({ ok: false, error: { code: 'NOT_LOGGED_IN', message } })
  }
}
