/*
 * Builds the account page from two separate forms, one for the profile and one for the password.
 * Both work alike: check the input, disable the controls, send the request, then report the
 * outcome in a status line beside the button. A form whose page is no longer current when the
 * answer arrives leaves everything as it is. Only the profile form writes back to the shared home
 * data.
 */
import { ask } from '../ui/bridge'
import { element } from '../ui/elements'
import { field, passwordInput, phoneInput } from '../ui/fields'
import { holdFocus } from '../ui/dialogs/hold-focus'
import { type Home, type HomePage, pagePanel } from './home-parts'
import { settingsSection } from './settings-section'

export function accountPage(home: Home): HomePage {
  const panel = pagePanel('account')
  return {
    id: 'account',
    panel,
    open() {
      const page = element('div', undefined, 'settings-page')
      page.append(
        element('p', '코벨라 로그인 계정의 정보를 바꿉니다. lumaro 웹 계정에는 반영되지 않습니다.', 'muted'),
        profileCard(home),
        passwordCard(home),
      )
      // The cards are built anew on each opening, so input that was not saved and old status
      // messages are gone.
      panel.replaceChildren(page)
    },
  }
}

/** The button that saves, with the outcome beside it. */
function saveLine(label: string) {
  const save = element('button', label, 'filled')
  const status = element('p', undefined, 'muted')
  status.role = 'status'
  const line = element('div', undefined, 'button-row')
  line.append(save, status)
  const say = (text: string, failed = false) => {
    status.textContent = text
    status.className = failed ? 'error' : 'muted'
  }
  return { line, save, say }
}

function profileCard({ data, isCurrent }: Home): HTMLElement {
  const { user } = data
  const email = element('input')
  email.type = 'email'
  email.value = user.email
  email.readOnly = email.disabled = true
  const name = element('input')
  name.name = 'name'
  name.autocomplete = 'name'
  name.required = true
  name.maxLength = 50
  const phone = phoneInput()
  const missing = element('p', '휴대폰 번호가 등록되어 있지 않습니다. 번호를 입력하고 저장하세요.', 'error')
  const { line, save, say } = saveLine('저장')
  const form = element('form')
  form.append(field('이메일', email), field('이름', name), field('휴대폰 번호', phone), missing, line)

  /** Only the fields that differ from the saved profile. */
  const changes = () => ({
    ...(name.value.trim() === (user.name ?? '') ? {} : { name: name.value.trim() }),
    ...(phone.value.trim() === (user.phoneNumber ?? '') ? {} : { phoneNumber: phone.value.trim() }),
  })
  // Saving is possible only while something differs. Both values are compared trimmed, so a space
  // typed after the saved name doesn't count as a change.
  const judge = () => (save.disabled = Object.keys(changes()).length === 0)
  const show = () => {
    name.value = user.name ?? ''
    phone.value = user.phoneNumber ?? ''
    missing.hidden = Boolean(user.phoneNumber)
    judge()
  }
  show()
  form.addEventListener('input', () => {
    say('')
    judge()
  })
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    // The disabled button doubles as the lock: it stops an unchanged form as well as a second
    // submit while a request is running.
    if (!save.disabled) void submit(changes())
  })

  async function submit(patch: ReturnType<typeof changes>) {
    // The name is missing from the patch when unchanged, so an empty string means that it was
    // cleared. Blanks alone satisfy the required attribute and are caught here.
    if (patch.name === '') {
      say('이름을 입력하세요.', true)
      name.focus()
      return
    }
    // Must come before the controls are disabled, because a disabled control loses the focus.
    const giveBackFocus = holdFocus(form)
    name.disabled = phone.disabled = save.disabled = true
    say('저장 중…')
    const answer = await ask(kovela.auth.updateProfile(patch))
    if (!isCurrent()) return
    name.disabled = phone.disabled = false
    if (answer.ok) {
      data.takeUser(answer.data)
      show()
      say('저장했습니다.')
    } else {
      say(answer.error.message, true)
      // The typed values stay in the fields after a refusal. Judging them again enables the
      // button, so the user can correct and resend.
      judge()
    }
    giveBackFocus()
  }
  return settingsSection('기본 정보', form)
}

function passwordCard({ isCurrent }: Home): HTMLElement {
  const current = passwordInput('current-password')
  const next = passwordInput('new-password')
  const again = passwordInput('new-password')
  const { line, save, say } = saveLine('비밀번호 변경')
  // A page has one filled button: that of the first card.
  save.className = ''
  const form = element('form')
  form.append(
    element('p', '바꾸면 다른 컴퓨터의 코벨라는 로그아웃되고 새 비밀번호로 다시 로그인해야 합니다.', 'muted'),
    field('현재 비밀번호', current),
    field('새 비밀번호 (8~128자)', next),
    field('새 비밀번호 확인', again),
    line,
  )
  form.addEventListener('input', () => say(''))
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    if (!save.disabled) void submit()
  })

  async function submit() {
    // The comparison is made before anything is disabled or sent, so a typing error costs no
    // request.
    if (next.value !== again.value) {
      say('새 비밀번호와 확인이 다릅니다.', true)
      again.focus()
      return
    }
    const giveBackFocus = holdFocus(form)
    const controls = [current, next, again, save]
    for (const control of controls) control.disabled = true
    say('변경 중…')
    const request = { currentPassword: current.value, newPassword: next.value }
    const answer = await ask(kovela.auth.changePassword(request))
    if (!isCurrent()) return
    for (const control of controls) control.disabled = false
    if (!answer.ok) {
      say(answer.error.message, true)
      // A refusal leaves all three values in place and puts the focus on the current password
      // instead of where it was before.
      current.focus()
      return
    }
    // Cleared once the change has succeeded, so that no password stays in the page.
    current.value = next.value = again.value = ''
    const warning = answer.data?.credentialWarning
    // The password has been changed even when a warning comes along. The warning is added to the
    // success message, and the whole line is then styled as an error to be noticed.
    say(`비밀번호를 바꿨습니다.${warning ? ` ${warning}` : ''}`, Boolean(warning))
    giveBackFocus()
  }
  return settingsSection('비밀번호 변경', form)
}
