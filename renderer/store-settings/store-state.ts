import type { LoginStatus } from '../../shared/market/login'
import type { StoreCollection } from '../../shared/orders/snapshot'
import type { RegistrationProgress } from '../../shared/products/registration-record'
import { ask } from '../ui/bridge'
import { element } from '../ui/elements'
import { follow } from '../ui/follow'
import { figure } from '../ui/formats'

interface State {
  label: string
  tone?: 'success' | 'warning' | 'error'
  reason?: string
}

type Collected = Pick<StoreCollection, 'state' | 'message'>

const collectionStates: Readonly<Record<string, State>> = {
  ok: { label: '정상', tone: 'success' },
  skipped: { label: '쉬는 중' },
  'logged-out': { label: '로그인 필요', tone: 'error' },
  'wrong-account': { label: '다른 계정', tone: 'warning' },
}

function collectionState(found?: Collected): State {
  if (found === undefined) return { label: '기록 없음' }
  const known = collectionStates[found.state] ?? { label: '오류', tone: 'error' }
  return found.state === 'ok' ? known : { ...known, reason: found.message }
}

function registrationState(progress?: RegistrationProgress): State {
  if (!progress) return { label: '기록 없음' }
  const { state, failed, waiting, error } = progress
  if (state === 'running') return { label: '진행 중', tone: 'success' }
  if (state === 'failed') return { label: '오류', tone: 'error', reason: waiting ?? error }
  return failed > 0 ? { label: `일부 실패 ${failed}건`, tone: 'warning' } : { label: '정상', tone: 'success' }
}

const connectionStates = {
  'logged-in': { label: '연결됨', tone: 'success' },
  'wrong-account': { label: '다른 계정', tone: 'warning' },
  'logged-out': { label: '로그인 필요', tone: 'error' },
  error: { label: '연결 오류', tone: 'error' },
} as const satisfies Record<LoginStatus['state'], State>

/**
 * Whether a store's work goes well, from what the application knows already: no center is asked. `showFacts` takes the
 * same in few words.
 */
export function storeState(storeId: string, isCurrent: () => boolean, showFacts: (facts: string) => void) {
  const list = element('dl', undefined, 'store-states')
  const facts = new Map<string, string>()
  const tile = (name: string) => {
    const value = element('dd', '확인 중', 'chip')
    const made = element('div')
    made.append(element('dt', name), value)
    list.append(made)
    return ({ label, tone, reason = '' }: State) => {
      value.textContent = label
      value.title = reason
      if (tone) value.dataset.tone = tone
      else delete value.dataset.tone
    }
  }
  const orders = tile('주문 수집')
  const registration = tile('상품 등록')
  const inquiries = tile('문의 수집')
  const connection = tile('연결 상태')
  const failed = (reason: string): State => ({ label: '확인 실패', reason })

  function tell(key: 'products' | 'orders' | 'inquiries', text: string) {
    facts.set(key, text)
    const order = ['products', 'orders', 'inquiries']
    showFacts(order.flatMap((one) => facts.get(one) ?? []).join(' · '))
  }

  function showOrders(state: State, found?: StoreCollection) {
    orders(state)
    tell('orders', `주문 수집 ${state.label}`)
    const { productStatuses, productCounts } = found ?? {}
    const total = productStatuses?.total ?? (productCounts && productCounts.onSale + productCounts.outOfStock)
    if (total !== undefined) tell('products', `상품 ${figure(total)}개`)
  }

  function showInquiries(state: State) {
    inquiries(state)
    tell('inquiries', `문의 수집 ${state.label}`)
  }

  async function readRegistration() {
    const answer = await ask(kovela.productRegistration.get(storeId))
    if (isCurrent()) registration(answer.ok ? registrationState(answer.data) : failed(answer.error.message))
  }

  const ofThisStore = <Found extends { storeId: string }>({ stores }: { stores: readonly Found[] }) =>
    stores.find((store) => store.storeId === storeId)
  // A new store is collected for the first time while its seller looks at this.
  const endOrders = follow({
    listen: kovela.orders.onUpdated,
    read: kovela.orders.get,
    take: (snapshot) => {
      const found = ofThisStore(snapshot)
      if (isCurrent()) showOrders(collectionState(found), found)
      else endOrders()
    },
    failed: (reason) => isCurrent() && showOrders(failed(reason)),
  })
  const endInquiries = follow({
    listen: kovela.inquiries.onUpdated,
    read: kovela.inquiries.get,
    take: (snapshot) => {
      if (isCurrent()) showInquiries(collectionState(ofThisStore(snapshot)))
      else endInquiries()
    },
    failed: (reason) => isCurrent() && showInquiries(failed(reason)),
  })
  void readRegistration()
  return {
    element: list,
    showConnection: ({ state, message }: LoginStatus) =>
      connection({ ...connectionStates[state], reason: message }),
  }
}
