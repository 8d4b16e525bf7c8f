import type { StoreSettingsView } from '../../shared/stores/store-record'
import type { LoginState, LoginStatus } from '../../shared/market/login'
import { namesOf } from '../../shared/market/marketplace'
import { button, element, mark } from '../ui/elements'
import { marketMark } from './market-mark'

const connections = {
  'logged-in': ['연결됨', 'success'],
  'wrong-account': ['다른 계정', 'warning'],
  'logged-out': ['로그인 필요', 'error'],
  error: ['연결 오류', 'error'],
} as const satisfies Record<LoginState, unknown>

interface TitleParts {
  logIn: () => void
  showConnection: () => void
  recheck: () => void
}

/** The head of a store's settings: its name, and a banner when it isn't connected. */
export function storeTitle({ title, marketplaceType }: StoreSettingsView, parts: TitleParts) {
  const { name: market } = namesOf(marketplaceType)
  const line = element('header', undefined, 'store-title')
  const names = element('div', undefined, 'names')
  const badge = element('span', '연결 확인 중', 'chip')
  const first = element('div', undefined, 'first')
  const name = element('h2', title, 'cut')
  name.title = title
  first.append(name, badge)
  const facts = element('p', market, 'muted')
  names.append(first, facts)
  const actions = element('div', undefined, 'store-actions')
  line.append(marketMark(marketplaceType), names, actions)

  const banner = element('section', undefined, 'connection-banner')
  banner.role = 'alert'
  banner.hidden = true
  const [problem, advice, text] = [element('strong'), element('p'), element('div')]
  text.append(problem, advice)
  const show = button('계정 연동 보기', parts.showConnection)
  const recheck = button('연결 다시 확인', parts.recheck)
  const login = button(`${market} 로그인`, parts.logIn)
  banner.append(mark('alert'), text, show, recheck, login)

  function showStatus({ state, message }: LoginStatus) {
    const [words, tone] = connections[state]
    badge.textContent = words
    badge.dataset.tone = tone
    banner.hidden = state === 'logged-in'
    banner.dataset.tone = tone
    // The button that helps stands out.
    const next = { 'logged-out': login, 'wrong-account': show, error: recheck, 'logged-in': undefined }[state]
    for (const one of [show, recheck, login]) one.className = one === next ? 'filled' : ''
    login.hidden = state !== 'logged-out'
    show.hidden = state === 'logged-out'
    problem.textContent = headline(state, market)
    advice.textContent = message || adviceFor(state)
  }

  return {
    line,
    actions,
    banner,
    showStatus,
    showFacts: (text: string) => void (facts.textContent = `${market} · ${text}`),
  }
}

function headline(state: LoginState, market: string) {
  if (state === 'logged-out') return `${market} 로그인이 필요합니다`
  return state === 'wrong-account'
    ? `다른 ${market} 계정으로 로그인되어 있습니다`
    : `${market} 연결에 실패했습니다`
}

const adviceFor = (state: LoginState) =>
  state === 'logged-out'
    ? '계정 연동에서 로그인하면 주문·문의 수집과 상품 관리가 다시 동작합니다.'
    : '계정 연동에서 상태를 확인하세요.'
