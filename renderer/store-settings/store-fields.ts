import type { StoreSettings } from '../../shared/bridge-contract/stores'
import { ask } from '../ui/bridge'
import { toast } from '../ui/dialogs/toast'
import { button, element } from '../ui/elements'
import { field } from '../ui/fields'
import { notifySetupChanged } from '../ui/hooks'
import { tag } from '../ui/repaint'

/** The changed settings only, with what was typed. */
export type SettingsPatch = Record<string, unknown>

function textInput(form: string, name: string, value = '') {
  const input = tag(element('input'), name)
  input.value = value
  input.setAttribute('form', form)
  return input
}

/** How the store is called, and which account it belongs to. */
export function storeFields(saved: StoreSettings, form: string) {
  const { title, description = '', credentials, marketplaceType } = saved
  const name = textInput(form, 'title', title)
  const about = textInput(form, 'description', description)
  const accountId = credentials.naver?.accountId ?? ''
  const account = marketplaceType === 'naver' ? textInput(form, 'account-id', accountId) : undefined
  const fields = element('div', undefined, 'store-fields')
  if (marketplaceType === 'toss') {
    fields.append(element('p', `토스쇼핑 상점 · ${credentials.toss?.merchantName || title}`, 'muted'))
  }
  fields.append(field('상점 이름', name), field('상점 설명', about))
  if (account) {
    fields.append(
      field('네이버 판매자 계정 ID', account),
      element('p', '수집할 스마트스토어 채널의 판매자 계정 ID와 일치해야 합니다.', 'muted small-text'),
    )
  }
  return {
    element: fields,
    patch: (): SettingsPatch => ({
      ...(name.value !== title && { title: name.value }),
      ...(about.value !== description && { description: about.value }),
      ...(account && account.value !== accountId && { credentials: { naver: { accountId: account.value } } }),
    }),
    problem() {
      if (name.value.trim() === '') return '상점 이름을 입력하세요.'
      return account?.value.trim() === '' ? '수집할 스토어의 네이버 판매자 계정 ID를 입력하세요.' : undefined
    },
  }
}

const BEGINS_BUYING = '저장하면 새 주문부터 자동으로 발주합니다. 주문 설정에서 끌 수 있습니다.'

interface AccountParts {
  isCurrent: () => boolean
  /** Whether orders of the store are placed automatically, as soon as there is an account for it. */
  isAutoOrdered: boolean
}

/** The account at the supplier from which the store's goods are bought. */
export function accountFields(
  saved: StoreSettings,
  form: string,
  { isCurrent, isAutoOrdered }: AccountParts,
) {
  const { storeId, ownerclanUserName = '', hasOwnerclanPassword } = saved
  const beginsBuying = isAutoOrdered && !(ownerclanUserName.trim() && hasOwnerclanPassword)
  const user = textInput(form, 'ownerclan-user', ownerclanUserName)
  const password = textInput(form, 'ownerclan-password')
  password.type = 'password'
  // The browser must not fill in a password that it has saved for another page.
  password.autocomplete = 'new-password'
  password.placeholder = hasOwnerclanPassword ? '설정됨 · 새 비밀번호 입력 시 변경' : '미설정'
  const test = button('오너클랜 접속 테스트', async () => {
    test.disabled = true
    test.textContent = '접속 확인 중…'
    const answer = await ask(
      kovela.actions.testOwnerclanLogin(storeId, {
        ownerclanUserName: user.value,
        ...(password.value && { ownerclanPassword: password.value }),
      }),
    )
    if (!isCurrent()) return
    test.disabled = false
    test.textContent = '오너클랜 접속 테스트'
    toast(answer, '오너클랜 접속에 성공했습니다.')
    notifySetupChanged()
  })
  const fields = element('div', undefined, 'store-fields')
  fields.append(
    element('h3', '오너클랜 계정'),
    field('오너클랜 아이디 *', user),
    field(hasOwnerclanPassword ? '오너클랜 비밀번호 변경 *' : '오너클랜 비밀번호 *', password),
    ...(beginsBuying ? [element('p', BEGINS_BUYING, 'muted small-text')] : []),
    test,
  )
  return {
    element: fields,
    user,
    patch: (): SettingsPatch => ({
      ...(user.value !== ownerclanUserName && { ownerclanUserName: user.value }),
      ...(password.value !== '' && { ownerclanPassword: password.value }),
    }),
  }
}
