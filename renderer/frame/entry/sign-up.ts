import type { KovelaUser } from '../../../shared/account/user'
import { ask } from '../../ui/bridge'
import { button, element } from '../../ui/elements'
import { checkbox, emailInput, field, passwordInput, phoneInput } from '../../ui/fields'
import { lockForm, noticeLine, panel } from './entry-panel'

interface SignUpParts {
  isCurrent: () => boolean
  onSignedUp: (user: KovelaUser, warning?: string) => void
  onSignIn: (message?: string, email?: string) => void
}

export function signUpForm(root: HTMLElement, { isCurrent, onSignedUp, onSignIn }: SignUpParts) {
  const email = emailInput()
  const password = passwordInput('new-password')
  const name = element('input')
  name.name = 'name'
  name.autocomplete = 'name'
  name.required = true
  const phone = phoneInput()
  const remember = checkbox('아이디·비밀번호 저장', true)
  const submit = element('button', '회원가입', 'filled')
  const notice = noticeLine()
  const back = button('로그인으로 돌아가기', () => onSignIn())
  back.className = 'quiet'
  const form = element('form')
  form.append(
    field('이메일', email),
    field('비밀번호 (8~128자)', password),
    field('이름', name),
    field('휴대폰 번호', phone),
    remember.label,
    submit,
    notice,
    back,
  )
  const whole = panel('코벨라 회원가입', '새로운 lumaro 계정을 생성합니다')
  whole.append(form)
  root.replaceChildren(whole)
  email.focus()

  const controls = [email, password, name, phone, remember.box, submit]
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    if (!submit.disabled) void signUp()
  })

  async function signUp() {
    // The browser checks the length of typed text only, not of a password that it has filled in itself.
    if (password.value.length < password.minLength || password.value.length > password.maxLength) {
      notice.textContent = '비밀번호는 8~128자로 입력하세요.'
      password.focus()
      return
    }
    const unlock = lockForm({ controls, submit, notice }, '가입 중…')
    const answer = await ask(
      kovela.auth.signUp(email.value, password.value, name.value, phone.value.trim(), remember.box.checked),
    )
    if (!isCurrent()) return
    if (answer.ok) onSignedUp(answer.data.user, answer.data.credentialWarning)
    else if (answer.error.code === 'EMAIL_TAKEN') {
      onSignIn('이미 가입된 이메일입니다. 웹 계정이면 그대로 로그인하세요', email.value)
    } else {
      notice.textContent = answer.error.message
      unlock()
    }
  }
}
