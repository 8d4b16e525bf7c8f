import { autoLoginEnabled } from '../../shared/stores/store-switches'
import type { AppSettings } from '../../shared/account/settings-record'
import type { IpcResult } from '../../shared/bridge-contract'
import type { SavedCenterAccount } from '../../shared/bridge-contract/markets'
import { type MarketplaceType, marketplaces } from '../../shared/market/marketplace'
import { ask } from '../ui/bridge'
import { button, element } from '../ui/elements'
import { switchBox } from '../ui/fields'
import { holdFocus } from '../ui/dialogs/hold-focus'
import { toast } from '../ui/dialogs/toast'
import { credentialForm } from './credential-form'

/** The saved center login of one store, and the switches for its use. The page never gets the password. */
export function appendCredentialControls(
  row: HTMLElement,
  storeId: string,
  isCurrent: () => boolean,
  market: MarketplaceType = 'naver',
): { refresh: () => Promise<void> } {
  /** Undefined until it was read. */
  let saved: { account?: SavedCenterAccount } | undefined
  let failure: string | undefined
  let settingsRead = false
  let reading = 0

  const summary = element('p')
  const edit = button('계정 저장', openForm)
  edit.disabled = true
  const line = element('div', undefined, 'button-row credential-line')
  line.append(summary, edit)
  const method = element('p', undefined, 'muted')
  const autoLogin = switchBox('자동 로그인 — 로그인이 풀리면 저장한 아이디·비밀번호로 앱이 로그인합니다')
  const hint = element('p', '저장한 계정이 없어 자동 로그인을 할 수 없습니다', 'caution')
  const autoSave = switchBox('센터 로그인할 때 입력한 아이디·비밀번호 자동 저장')
  const form = element('div')
  const controls = element('div', undefined, 'credential-controls')
  controls.append(
    line,
    method,
    form,
    autoLogin.label,
    hint,
    element('p', explanation(market), 'muted small-text'),
    autoSave.label,
    element(
      'p',
      '안전 · 이 PC에만 암호화해 저장하고(키체인·DPAPI) 코벨라 서버로 보내지 않습니다. 로그인 칸 채우기에만 쓰며 언제든 삭제할 수 있습니다.',
      'muted small-text',
    ),
  )
  row.append(controls)
  autoLogin.box.disabled = autoSave.box.disabled = true
  autoLogin.box.addEventListener('change', () => saveSwitch(autoLogin.box, saveAutoLogin))
  autoSave.box.addEventListener('change', () =>
    saveSwitch(autoSave.box, (on) => kovela.app.setSettings({ centerCredentialAutoSave: on })),
  )

  function show() {
    const account = saved?.account
    summary.textContent =
      failure === undefined
        ? `자동입력: ${saved ? (account?.username ?? '없음') : '확인 중'}`
        : `자동입력 확인 실패: ${failure}`
    edit.textContent = account ? '계정 변경' : '계정 저장'
    method.hidden = market !== 'naver'
    // The line is kept free until then, so that nothing below it jumps.
    method.textContent = saved ? `로그인 방식: ${methods[account?.method ?? 'unknown']}` : '\u00a0'
    hint.hidden = !(saved && settingsRead && autoLogin.box.checked && !account)
  }

  async function refresh() {
    const turn = ++reading
    const answer = await ask(kovela.smartstore.getCredential(storeId))
    if (!isCurrent() || turn !== reading) return
    saved = answer.ok ? { account: answer.data } : undefined
    failure = answer.ok ? undefined : answer.error.message
    show()
    edit.disabled = form.childElementCount > 0
  }

  async function readSettings() {
    const answer = await ask(kovela.app.getSettings())
    if (!isCurrent() || !answer.ok) return
    autoSave.box.checked = answer.data.centerCredentialAutoSave
    autoLogin.box.checked = autoLoginEnabled(answer.data, storeId)
    autoLogin.box.disabled = autoSave.box.disabled = false
    settingsRead = true
    show()
  }

  /** The setting holds the switches of all stores and is saved as a whole, so it is read again just before. */
  async function saveAutoLogin(on: boolean): Promise<IpcResult<AppSettings>> {
    const answer = await kovela.app.getSettings()
    return answer.ok
      ? kovela.app.setSettings({ autoLoginStores: { ...answer.data.autoLoginStores, [storeId]: on } })
      : answer
  }

  async function saveSwitch(box: HTMLInputElement, save: (on: boolean) => Promise<IpcResult>) {
    const giveBackFocus = holdFocus(controls)
    box.disabled = true
    show()
    const answer = await ask(save(box.checked))
    if (!isCurrent()) return
    if (!answer.ok) {
      box.checked = !box.checked
      toast(answer)
    }
    box.disabled = false
    giveBackFocus()
    show()
  }

  function openForm() {
    edit.disabled = true
    form.replaceChildren(
      credentialForm(storeId, isCurrent, saved?.account, {
        close() {
          form.replaceChildren()
          edit.disabled = false
          edit.focus()
        },
        saved(account) {
          // Drops the answer to a request that is still running: it is older.
          reading++
          saved = { account }
          failure = undefined
          show()
        },
      }),
    )
    form.querySelector('input')?.focus()
    // Its buttons may lie below the edge.
    form.scrollIntoView({ block: 'nearest' })
  }

  show()
  void readSettings()
  void refresh()
  return { refresh }
}

const methods = {
  naver: '네이버 아이디',
  commerce: '이메일·판매자 아이디',
  unknown: '아직 모름 — 한 번 직접 로그인하면 그 방식으로 자동 로그인합니다',
}

function explanation(market: MarketplaceType) {
  const when = market === 'naver' ? '끄거나 로그인 방식을 모를 때는' : '끄면'
  return `선택 사항 · 저장하면 ${marketplaces[market].name} 로그인 창에 아이디·비밀번호가 자동으로 채워집니다. 자동 로그인을 켜면 앱이 로그인까지 누르고, 2단계 인증·보안 확인이 필요할 때만 창을 보여 줍니다. 자동 로그인을 ${when} 칸만 채워 주며, 저장한 계정이 없으면 직접 로그인합니다.`
}
