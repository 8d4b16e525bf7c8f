import type { IpcResult } from '../../shared/bridge-contract'
import type { SavedCenterAccount } from '../../shared/bridge-contract/markets'
import { ask } from '../ui/bridge'
import { button, element } from '../ui/elements'
import { field } from '../ui/fields'

interface FormEnds {
  close: () => void
  /** Undefined after the account was deleted. */
  saved: (account?: SavedCenterAccount) => void
}

/** Edits the account that is filled into a center's login form. */
export function credentialForm(
  storeId: string,
  isCurrent: () => boolean,
  known: SavedCenterAccount | undefined,
  { close, saved }: FormEnds,
): HTMLFormElement {
  const name = element('input')
  name.defaultValue = known?.username ?? ''
  name.autocomplete = 'off'
  const password = element('input')
  password.type = 'password'
  // Keeps the browser from filling in a password of its own.
  password.autocomplete = 'new-password'
  name.required = password.required = true
  const save = element('button', '저장', 'tinted')
  const remove = button('삭제', () => run(kovela.smartstore.clearCredential(storeId), () => saved(undefined)))
  const problem = element('p', undefined, 'error')
  problem.role = 'alert'
  const buttons = element('div', undefined, 'button-row')
  buttons.append(save, ...(known ? [remove] : []), button('취소', leave))
  const fields = element('fieldset')
  fields.append(
    field('아이디 또는 이메일', name),
    field('비밀번호', password),
    element('p', '이 PC에만 암호화해 저장됩니다. 서버로 전송되지 않습니다.', 'muted'),
    buttons,
  )
  const form = element('form', undefined, 'credential-form')
  form.append(fields, problem)
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    const username = name.value.trim()
    void run(kovela.smartstore.saveCredential(storeId, username, password.value), () =>
      // The known login method belongs to the previous account only.
      saved({ username, method: username === known?.username ? known.method : undefined }),
    )
  })

  function leave() {
    password.value = ''
    close()
  }

  async function run(request: Promise<IpcResult>, done: () => void) {
    const { activeElement } = document
    fields.disabled = true
    problem.textContent = ''
    const answer = await ask(request)
    if (!isCurrent()) return
    if (answer.ok) {
      done()
      leave()
      return
    }
    problem.textContent = answer.error.message
    fields.disabled = false
    if (activeElement instanceof HTMLElement) activeElement.focus()
  }
  return form
}
