import { type MarketplaceType, marketplaces } from '../../../shared/market/marketplace'
import { isLineAction, type LineActionId, marketActions } from '../../../shared/orders/actions/market-actions'
import { type LineFlags, isUnclear, nextActions } from '../../../shared/orders/next-actions'
import { isCancelledOrder } from '../../../shared/orders/order-category'
import type { OrderLine } from '../../../shared/orders/order-line'
import { lineFlags, type WorkGroup } from '../../../shared/orders/workboard'

/** What the seller can do with all ticked orders at once. `oc` buys them from the supplier. */
export type BulkKind = BulkLineAction | 'invoice' | 'oc' | 'copy'

type BulkLineAction = {
  [Id in LineActionId]: (typeof marketActions)[Id] extends { caution: string } ? Id : never
}[LineActionId]

const isForAll = (id: string): id is BulkLineAction => isLineAction(id) && 'caution' in marketActions[id]

/** An order, and those of its lines that will be worked on. */
export interface BulkTarget {
  group: WorkGroup
  lines: readonly OrderLine[]
}

export interface BulkExclusion {
  line: OrderLine
  reason: string
}

export interface BulkPlan {
  targets: BulkTarget[]
  excluded: BulkExclusion[]
}

/** Undefined while the stores are not known. */
export type MarketOf = (storeId: string) => MarketplaceType | undefined

/** Sorts the lines of the orders into those that will be worked on and those that will not, each with its reason. */
export function bulkTargets(kind: BulkKind, groups: readonly WorkGroup[], marketOf: MarketOf): BulkPlan {
  const plan: BulkPlan = { targets: [], excluded: [] }
  for (const group of groups) {
    const lines: OrderLine[] = []
    const missing = missingAt(kind, marketOf(group.representative.storeId))
    for (const line of group.lines) {
      const reason = missing ?? reasonAgainst(kind, line) ?? unclearReason(kind, line)
      if (reason === undefined) lines.push(line)
      else plan.excluded.push({ line, reason })
    }
    if (lines.length > 0) plan.targets.push({ group, lines })
  }
  return plan
}

const missingAt = (kind: BulkKind, market: MarketplaceType | undefined) =>
  market === undefined || !isLineAction(kind) || marketActions[kind].markets[market]
    ? undefined
    : `${marketplaces[market].name}에는 없는 기능`

/** Why the line needs no such work, or cannot get it. */
export function reasonAgainst(kind: BulkKind, line: OrderLine): string | undefined {
  const flags = lineFlags(line)
  if (kind === 'copy') return flags.actionable ? undefined : '진행 중 주문 아님'
  if (flags.claim !== undefined) return '클레임'
  if (line.productOrderStatus !== 'PAYED') return '처리 가능한 결제완료 주문 아님'
  if (!isLineAction(kind)) return stepReasons[kind](flags, line)
  const { awaits, name } = marketActions[kind]
  return awaits(line) ? undefined : `이미 ${name}됨`
}

/** What may have arrived already is sent again for a single order only, by a seller who has looked. */
function unclearReason(kind: BulkKind, { unclearAction }: OrderLine) {
  const action = kind === 'invoice' ? 'dispatch' : kind
  return unclearAction?.action === action ? '이전 처리 결과 확인 필요' : undefined
}

const stepReasons: Record<'oc' | 'invoice', (flags: LineFlags, line: OrderLine) => string | undefined> = {
  oc(flags, line) {
    if (flags.supplier !== 'ownerclan') return 'OC 상품 아님'
    if (nextActions(flags).steps.order !== 'needed') return '이미 발주됨'
    // Marketplaces don't say whether the quantity still counts the cancelled pieces.
    if (isCancelledOrder(line)) return '일부 취소 · 수량 확인 필요'
    return isUnclear(flags) ? 'OC 발주 확인필요' : undefined
  },
  invoice(flags) {
    if (nextActions(flags).steps.invoice !== 'needed') return '이미 송장 등록됨'
    if (!flags.tracking) return '송장 없음'
    // The parcel may be that of another order.
    return isUnclear(flags) ? 'OC 발주 확인필요' : undefined
  },
}

export interface BulkAction {
  kind: BulkKind
  label: string
  /** On the button that starts the work. */
  verb: string
  /** Said when there is nothing to do. */
  empty: string
}

export const bulkActions: readonly BulkAction[] = [
  ...Object.keys(marketActions)
    .filter(isForAll)
    .map((kind) => {
      const { name } = marketActions[kind]
      const empty = `선택한 주문 중 ${name}할 주문이 없습니다`
      return { kind, label: `일괄 ${name}`, verb: name, empty }
    }),
  {
    kind: 'invoice',
    label: '송장 있는 건 일괄 등록',
    verb: '송장 등록',
    empty: '선택한 주문 중 송장이 있고 미등록인 주문이 없습니다',
  },
  {
    kind: 'oc',
    label: '일괄 OC 발주',
    verb: 'OC 발주',
    empty: '선택한 주문 중 OC 발주할 주문이 없습니다',
  },
  {
    kind: 'copy',
    label: '주문정보 일괄 복사',
    verb: '주문정보 복사',
    empty: '선택한 주문 중 진행 중인 주문이 없습니다',
  },
]
