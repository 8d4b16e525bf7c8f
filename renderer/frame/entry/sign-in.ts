import type { KovelaUser } from '../../../shared/account/user'
import { ask } from '../../ui/bridge'
import { button, element } from '../../ui/elements'
import { checkbox, emailInput, field, passwordInput } from '../../ui/fields'
import { lockForm, noticeLine, panel } from './entry-panel'

interface SignInParts {
  message: string
  /** Fills in this address instead of the saved account; empty for none. */
  initialEmail: string
  isCurrent: () => boolean
  onSignedIn: (user: KovelaUser, warning?: string) => void
  onSignUp: () => void
}

export function signInForm(root: HTMLElement, { message, initialEmail, isCurrent, ...parts }: SignInParts) {
  const email = emailInput()
  const password = passwordInput('current-password')
  const remember = checkbox('아이디·비밀번호 저장')
  const submit = element('button', '로그인', 'filled')
  const notice = noticeLine(message)
  const signUp = button('회원가입', parts.onSignUp)
  signUp.className = 'quiet'
  const form = element('form')
  form.append(field('이메일', email), field('비밀번호', password), remember.label, submit, notice, signUp)
  const whole = panel('코벨라', 'lumaro 계정으로 로그인합니다')
  whole.append(form)
  root.replaceChildren(whole)

  const controls = [email, password, remember.box, submit]
  const lock = (locked: boolean) => {
    for (const control of controls) control.disabled = locked
  }
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    if (!submit.disabled) void signIn()
  })

  async function signIn() {
    const unlock = lockForm({ controls, submit, notice }, '로그인 중…')
    const answer = await ask(kovela.auth.signIn(email.value, password.value, remember.box.checked))
    if (!isCurrent()) return
    if (answer.ok) {
      parts.onSignedIn(answer.data.user, answer.data.credentialWarning)
      return
    }
    notice.textContent = answer.error.message
    unlock()
    password.focus()
  }

  async function fillInSavedAccount() {
    lock(true)
    const saved = await ask(kovela.auth.savedCredential())
    if (!isCurrent()) return
    if (!saved.ok) notice.textContent = saved.error.message
    else if (saved.data) {
      email.value = saved.data.email
      password.value = saved.data.password
      remember.box.checked = true
    }
    lock(false)
    email.focus()
    notice.scrollIntoView({ block: 'nearest' })
  }

  email.focus()
  if (initialEmail) {
    email.value = initialEmail
    password.focus()
    notice.scrollIntoView({ block: 'nearest' })
  } else void fillInSavedAccount()
}
