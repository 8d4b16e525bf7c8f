/*
 * Draws the sign-up form into the given root and sends it to the main process on submit. The
 * answer leads one of three ways: to `onSignedUp`, to `onSignIn` when the email is taken, or back
 * to the unlocked form with a message.
 */
import type { KovelaUser } from '../../shared/account/user'
import { ask } from '../ui/bridge'
import { button, element } from '../ui/elements'
import { checkbox, field, phoneInput } from '../ui/fields'
import { lockForm, noticeLine, panel } from './entry-panel'

interface SignUpParts {
  isCurrent: () => boolean
  onSignedUp: (user: KovelaUser, warning?: string) => void
  onSignIn: (message?: string, email?: string) => void
}

/**
 * Both limits serve the input, its label and the check before sending, so they are changed here
 * only.
 */
const SHORTEST = 8
const LONGEST = 128

export function signUpForm(root: HTMLElement, { isCurrent, onSignedUp, onSignIn }: SignUpParts) {
  const email = element('input')
  email.type = 'email'
  email.name = 'email'
  email.autocomplete = 'username'
  email.required = true
  const password = element('input')
  password.type = 'password'
  password.name = 'password'
  // Tells password managers to offer a new password instead of filling in a stored one.
  password.autocomplete = 'new-password'
  password.required = true
  password.minLength = SHORTEST
  password.maxLength = LONGEST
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
    field(`비밀번호 (${SHORTEST}~${LONGEST}자)`, password),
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

  // The way back to the login is left out, so it is not locked while a request runs.
  const controls = [email, password, name, phone, remember.box, submit]
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    // A submit while the button is disabled starts no second request.
    if (!submit.disabled) void signUp()
  })

  async function signUp() {
    // The browser checks the length only of what was typed, not of what was filled in for the seller.
    if (password.value.length < SHORTEST || password.value.length > LONGEST) {
      notice.textContent = `비밀번호는 ${SHORTEST}~${LONGEST}자로 입력하세요.`
      password.focus()
      return
    }
    const unlock = lockForm({ controls, submit, notice }, '가입 중…')
    // Only the phone number is trimmed; spaces in a password are sent as typed.
    const answer = await ask(
      kovela.auth.signUp(email.value, password.value, name.value, phone.value.trim(), remember.box.checked),
    )
    // The seller may have left the form during the request. A late answer then calls neither
    // callback.
    if (!isCurrent()) return
    if (answer.ok) onSignedUp(answer.data.user, answer.data.credentialWarning)
    else if (answer.error.code === 'EMAIL_TAKEN') {
      // Hands the email over so that it need not be typed again.
      onSignIn('이미 가입된 이메일입니다. 웹 계정이면 그대로 로그인하세요', email.value)
    } else {
      notice.textContent = answer.error.message
      // Only this branch unlocks, since the other two hand over to a callback.
      unlock()
    }
  }
}
