/*
 * Joins the store list with the latest order and inquiry snapshots and derives one status row per
 * store, plus totals per kind of problem. `viewsOf` merges the three sources by store id; each
 * view is then counted and turned into a row by `rowOf`, which takes its sentences from `issuesOf`
 * and its short label from `labelOf`. Those two read the same states separately, so a new state
 * has to be handled in both. Nothing is stored between calls, and the current time is passed in.
 */
import type { StoreListRow } from '../stores/store-record'
import type { InquiriesSnapshot, InquiryStoreState } from '../inquiries/inquiry-record'
import { type MarketplaceType, marketplaces } from '../market/marketplace'
import type { OrdersSnapshot, StoreCollection } from '../orders/snapshot'
import { relativeTime } from './relative-time'

/** The number of stores with each kind of problem. */
export interface StoreProblems {
  /**
   * Logged out or on the wrong account, for orders or inquiries; a store counts once even if both
   * sides report it.
   */
  centerLogin: number
  centerCollect: number
  centerInquiries: number
  /**
   * Counts only the `error` state. Missing credentials mark the row as needing attention but are
   * not counted here.
   */
  ownerclan: number
}

export interface StoreDiagnosticRow {
  storeId: string
  title: string
  label: string
  /** Offered as buttons. */
  actions: ('login' | 'settings')[]
  /**
   * `error` goes together with `needsAttention`; `ok` requires the label '정상', and other calm rows
   * are `idle`.
   */
  tone: 'error' | 'ok' | 'idle'
  needsAttention: boolean
  description: string
}

interface StoreDiagnostics {
  rows: StoreDiagnosticRow[]
  problems: StoreProblems
  /**
   * Counts rows, not problems: a store whose orders and inquiries both failed adds two to
   * `problems` but one here, and a skipped collection adds only here.
   */
  problemCount: number
}

type Collected = StoreCollection | InquiryStoreState

/**
 * A missing `order` or `inquiry` means the snapshot has no entry for this store, or there is no
 * snapshot yet.
 */
interface StoreView {
  storeId: string
  title: string
  marketplaceType: MarketplaceType
  order?: StoreCollection
  inquiry?: InquiryStoreState
}

export function deriveStoreDiagnostics(
  stores: readonly StoreListRow[],
  orders: OrdersSnapshot | undefined,
  inquiries: InquiriesSnapshot | undefined,
  now: number,
): StoreDiagnostics {
  const problems: StoreProblems = { centerLogin: 0, centerCollect: 0, centerInquiries: 0, ownerclan: 0 }
  // The callback also raises the counters, so `problems` is complete only once this map has run.
  const rows = viewsOf(stores, orders, inquiries).map((view) => {
    const { order, inquiry } = view
    if (isEither(view, 'logged-out') || isEither(view, 'wrong-account')) problems.centerLogin++
    if (order?.state === 'error') problems.centerCollect++
    if (inquiry?.state === 'error') problems.centerInquiries++
    if (order?.ownerclan?.state === 'error') problems.ownerclan++
    return rowOf(view, collectedAt(view, orders, inquiries), now)
  })
  return { rows, problems, problemCount: rows.filter(({ needsAttention }) => needsAttention).length }
}

/**
 * Stores of the other marketplaces are listed only after something was collected. Until then they would always show
 * "확인 전".
 */
function viewsOf(stores: readonly StoreListRow[], orders?: OrdersSnapshot, inquiries?: InquiriesSnapshot) {
  const markets = new Map(stores.map(({ storeId, marketplaceType }) => [storeId, marketplaceType]))
  // Without a snapshot the map is empty. If a store id occurs twice, the later entry wins.
  const orderOf = new Map(orders?.stores.map((one) => [one.storeId, one]))
  const inquiryOf = new Map(inquiries?.stores.map((one) => [one.storeId, one]))
  const titles = new Map<string, string>()
  const listed = stores.filter(({ marketplaceType }) => marketplaceType === 'naver')
  // The first title found is kept, so a listed store keeps its own title over one from a snapshot.
  // Insertion order also becomes row order: listed stores, then those from orders, then those from
  // inquiries.
  for (const { storeId, title } of [...listed, ...orderOf.values(), ...inquiryOf.values()]) {
    if (!titles.has(storeId)) titles.set(storeId, title)
  }
  return Array.from(
    titles,
    ([storeId, title]): StoreView => ({
      storeId,
      title,
      marketplaceType: markets.get(storeId) ?? 'naver',
      order: orderOf.get(storeId),
      inquiry: inquiryOf.get(storeId),
    }),
  )
}

/**
 * An absent side yields `undefined`, which matches no state.
 */
const isEither = ({ order, inquiry }: StoreView, state: Collected['state']) =>
  order?.state === state || inquiry?.state === state

/**
 * An order time is preferred even if the inquiry time is newer. The time of a whole snapshot
 * stands in only for an entry that is `ok`, since a failed one collected nothing at that moment.
 */
function collectedAt({ order, inquiry }: StoreView, orders?: OrdersSnapshot, inquiries?: InquiriesSnapshot) {
  return (
    order?.collectedAt ??
    (order?.state === 'ok' ? orders?.collectedAt : undefined) ??
    inquiry?.collectedAt ??
    (inquiry?.state === 'ok' ? inquiries?.collectedAt : undefined)
  )
}

function rowOf(view: StoreView, at: number | undefined, now: number): StoreDiagnosticRow {
  const { storeId, title } = view
  const { issues, actions } = issuesOf(view)
  const label = labelOf(view)
  if (issues.length > 0) {
    const description = issues.join(' · ')
    return { storeId, title, label, actions, tone: 'error', needsAttention: true, description }
  }
  // Compares with `undefined`, so a time of 0 would still be shown.
  const collected = at === undefined ? '' : ` · 마지막 수집 ${relativeTime(at, now)}`
  return {
    storeId,
    title,
    label,
    actions,
    tone: label === '정상' ? 'ok' : 'idle',
    needsAttention: false,
    description: `${calmDescription(view)}${collected}`,
  }
}

function issuesOf(view: StoreView) {
  const { order, inquiry, marketplaceType } = view
  const { type, name, center, account } = marketplaces[marketplaceType]
  const issues: string[] = []
  // A set, because a wrong account and supplier trouble can both ask for `settings`, and one
  // button is enough.
  const actions = new Set<'login' | 'settings'>()
  if (isEither(view, 'logged-out')) {
    issues.push(`${type === 'naver' ? name : center} 로그인이 필요합니다.`)
    actions.add('login')
  }
  if (isEither(view, 'wrong-account')) {
    issues.push(`다른 ${account} 계정으로 연결되어 있습니다. 스토어 설정에서 계정을 확인해 주세요.`)
    actions.add('settings')
  }
  issues.push(...collectionIssue('주문', order), ...collectionIssue('문의', inquiry))
  const supplier = order?.ownerclan
  if (supplier !== undefined && supplier.state !== 'ok') {
    const trouble = supplier.state === 'no-credential' ? '접속정보 없음' : supplier.message
    // `||` rather than `??`, so an empty message also gets the fallback text.
    issues.push(`오너클랜: ${trouble || '연결하지 못했습니다.'}`)
    actions.add('settings')
  }
  return { issues, actions: [...actions] }
}

/**
 * Login and account states give no sentence here because `issuesOf` reports them once for the
 * whole store. The result is an array so that the caller can spread none or one.
 */
function collectionIssue(what: string, entry?: Collected): string[] {
  if (entry?.state === 'error') return [`${what} 가져오기 오류: ${entry.message || '요청에 실패했습니다.'}`]
  if (entry?.state === 'skipped') {
    return [`${what} 수집 건너뜀: ${entry.message || '로그인 창이 열려 있습니다.'}`]
  }
  return []
}

/**
 * The first match wins, from login down to skipped. With orders in `error` and inquiries
 * `logged-out` the label is '로그인 필요', while the description names both.
 */
function labelOf(view: StoreView): string {
  const supplier = view.order?.ownerclan?.state
  if (isEither(view, 'logged-out')) return '로그인 필요'
  if (isEither(view, 'wrong-account')) return '다른 계정'
  if (isEither(view, 'error')) return '가져오기 오류'
  if (supplier === 'no-credential') return '접속정보 없음'
  if (supplier === 'error') return '가져오기 오류'
  if (isEither(view, 'skipped')) return '수집 건너뜀'
  return isEither(view, 'ok') ? '정상' : '확인 전'
}

/**
 * Used only when a store has no issues. The more specific cases must come first, or the line for
 * orders alone would catch them.
 */
function calmDescription({ order, inquiry, marketplaceType }: StoreView): string {
  // Its inquiries are not read here.
  if (order?.state === 'ok' && marketplaceType === 'st11') return '주문 정상'
  if (order?.state === 'ok' && inquiry?.state === 'ok') return '주문·문의 정상'
  if (order?.state === 'ok') return '주문 정상 · 문의 아직 확인 전'
  if (inquiry?.state === 'ok') return '문의 정상 · 주문 아직 확인 전'
  return '아직 수집 상태를 확인하지 않았습니다.'
}
