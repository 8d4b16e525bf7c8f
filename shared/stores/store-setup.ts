import { withParticle } from '../base/particles'
import type { LoginState } from '../market/login'
import { isMarketplace, marketplaces } from '../market/marketplace'
import { missingRegisterSettings } from '../products/register-settings'
import type { NotifyLevel } from '../account/settings-record'
import type { StoreSetupStep, StoreSetupView } from './store-setup-record'
import { centerSetupLabel } from './stores'

/** What is saved and connected for a store. */
export interface StoreSetupInput {
  marketplaceType: string
  /** Undefined when the center was not asked. */
  login?: LoginState
  ownerclanUserName?: string
  hasOwnerclanPassword: boolean
  /** The user name of the last successful login at the supplier. */
  ownerclanVerifiedUser?: string
  /** Why the supplier refuses the account. */
  ownerclanError?: string
  centerSetupSaved: boolean
  kakaoNotify: NotifyLevel
  phoneNumber?: string
  serviceCenterPhone?: string
}

/** The steps before a store's automations can work, in the order in which the seller should take them. */
export function storeSetupSteps(input: StoreSetupInput): StoreSetupStep[] {
  const ownerclan = ownerclanStep(input)
  const connected = ownerclan.state === 'done'
  return [
    ...loginStep(input),
    ownerclan,
    ...centerStep(input),
    connected ? ordersStep(input) : locked('orders', ORDERS_LABEL),
    connected ? registerStep(input) : locked('register', REGISTER_LABEL),
  ]
}

/** Whoever shows such a failure must read the views again now and then: no event tells when it has passed. */
export const hasLoginCheckFailure = (views: readonly StoreSetupView[]): boolean =>
  views.some(({ steps }) => steps.some(({ id, state }) => id === 'login' && state === 'error'))

const ORDERS_LABEL = '주문 설정 (카카오톡 알림 휴대폰)'
const REGISTER_LABEL = '상품 등록 설정'

function loginStep({ marketplaceType, login }: StoreSetupInput): StoreSetupStep[] {
  if (login === undefined) return []
  const market = isMarketplace(marketplaceType) ? marketplaces[marketplaceType].center : '판매자센터'
  const told = {
    'logged-in': { state: 'done', detail: '로그인됨' },
    'logged-out': { state: 'todo', detail: `${market}에 로그인하세요.` },
    'wrong-account': {
      state: 'error',
      detail: '다른 계정으로 로그인돼 있습니다. 이 스토어의 계정으로 다시 로그인하세요.',
    },
    error: {
      state: 'error',
      detail:
        '연결이 잠시 끊겨 로그인 상태를 확인하지 못했습니다. 로그인이 풀린 것은 아닐 수 있고, 잠시 후 자동으로 다시 확인합니다. 계속 보이면 로그인 버튼으로 확인하세요.',
    },
  } as const satisfies Record<LoginState, unknown>
  return [{ id: 'login', label: `${market} 로그인`, ...told[login] }]
}

function ownerclanStep(input: StoreSetupInput): StoreSetupStep {
  const { hasOwnerclanPassword, ownerclanVerifiedUser, ownerclanError } = input
  const step = { id: 'ownerclan', label: '오너클랜 계정 연결' } as const
  const user = input.ownerclanUserName?.trim()
  if (!user || !hasOwnerclanPassword) {
    const detail = '오너클랜 아이디·비밀번호를 입력하고 저장하세요. 저장하면 바로 접속을 확인합니다.'
    return { ...step, state: 'todo', detail }
  }
  if (ownerclanError) return { ...step, state: 'error', detail: `접속 실패 — ${ownerclanError}` }
  if (ownerclanVerifiedUser === user) return { ...step, state: 'done', detail: `${user} 접속 확인됨` }
  return {
    ...step,
    state: 'todo',
    detail: '접속을 아직 확인하지 못했습니다. 접속 테스트를 눌러 확인하세요.',
  }
}

function centerStep({ marketplaceType, centerSetupSaved }: StoreSetupInput): StoreSetupStep[] {
  const label = centerSetupLabel(marketplaceType)
  if (label === undefined) return []
  const detail = '센터에서 불러와 고른 뒤 저장하세요. 없으면 이 화면에서 새로 만들 수 있습니다.'
  return [
    centerSetupSaved
      ? { id: 'center', label, state: 'done', detail: '저장됨' }
      : { id: 'center', label, state: 'todo', detail },
  ]
}

function ordersStep({ kakaoNotify, phoneNumber }: StoreSetupInput): StoreSetupStep {
  const step = { id: 'orders', label: ORDERS_LABEL } as const
  const phone = phoneNumber?.trim()
  if (kakaoNotify === 'off') return { ...step, state: 'done', detail: '카카오톡 알림 꺼짐' }
  if (phone) return { ...step, state: 'done', detail: `카카오톡 알림 → ${phone}` }
  return {
    ...step,
    state: 'todo',
    detail:
      '자동 발주 실패·충전금 부족 같은 알림을 받을 휴대폰 번호를 입력하세요. 받지 않으려면 카카오톡 알림을 끄세요.',
  }
}

function registerStep(input: StoreSetupInput): StoreSetupStep {
  const step = { id: 'register', label: REGISTER_LABEL } as const
  const missing = missingRegisterSettings(input)
  return missing.length > 0
    ? { ...step, state: 'todo', detail: `${withParticle(missing.join(', '), '을/를')} 입력하고 저장하세요.` }
    : { ...step, state: 'done', detail: '필수 항목 입력됨' }
}

const locked = (id: StoreSetupStep['id'], label: string): StoreSetupStep => ({
  id,
  label,
  state: 'locked',
  detail: '오너클랜 계정을 먼저 연결하세요.',
})
