import { classifyOcOrder, hasLeft } from '../../shared/automation/auto-cancel'
import { hasSupplierAccount } from '../../shared/automation/supplied-store'
import { SECOND } from '../../shared/base/time'
import type { Handlers } from '../../shared/bridge-contract'
import { relativeTime } from '../../shared/diagnostics/relative-time'
import { CANCEL_DOUBTFUL, needsMarketApproval, SENT_ALREADY } from '../../shared/orders/actions/cancellation'
import { linesOf } from '../../shared/orders/actions/eligible-lines'
import type { OrderLine } from '../../shared/orders/order-line'
import { linesByOrder } from '../../shared/orders/order-view'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import { classifyProductCode } from '../../shared/ownerclan/product-code'
import { liveLinks } from '../../shared/ownerclan/purchases'
import type { Store } from '../../shared/stores/store-record'
import { type Clock, withDeadline } from '../base/clock'
import type { StorePurchases, SupplierOrdering } from '../ownerclan/services'

/** The seller waits for it. */
const LONGEST_MS = 20 * SECOND

const BOUGHT_ELSEWHERE =
  '오너클랜에 발주된 주문일 수 있습니다. 승인하면 환불되니, 먼저 오너클랜에서 확인하고 취소하세요.'

interface ApprovedByHandDeps extends Pick<SupplierOrdering, 'mayBeBought'>, Pick<StorePurchases, 'status'> {
  clock: Clock
  getStore: (storeId: string) => Store | undefined
  snapshot: () => OrdersSnapshot
  refreshLater: (storeId: string) => void
}

type Approve = Handlers['actions']['approveCancel']

/**
 * The board may be hours old, and the goods may have left since. So the supplier is asked before the buyer gets the money,
 * unless the seller has read already what speaks against it.
 */
export const approvedByHand =
  (deps: ApprovedByHandDeps, approve: Approve): Approve =>
  async (storeId, productOrderNos, options) => {
    const message = options?.confirmSent ? undefined : await doubtOf(deps, storeId, productOrderNos)
    if (message === undefined) return approve(storeId, productOrderNos)
    deps.refreshLater(storeId)
    return { ok: false, error: { code: CANCEL_DOUBTFUL, message } }
  }

async function doubtOf(deps: ApprovedByHandDeps, storeId: string, productOrderNos: readonly string[]) {
  const store = deps.getStore(storeId)
  const { orders, stores } = deps.snapshot()
  const known = linesOf(orders, storeId)
  const lines = productOrderNos.flatMap((number) => known.get(number) ?? []).filter(isSupplied)
  if (store === undefined || !hasSupplierAccount(store) || lines.length === 0) return undefined
  try {
    return await withDeadline(deps.clock, LONGEST_MS, (signal) => askSupplier(deps, store, lines, signal))
  } catch {
    if (lines.some(hasLeft)) return SENT_ALREADY
    const { fetchedAt } = stores.find((row) => row.storeId === storeId)?.ownerclan ?? {}
    const before =
      fetchedAt === undefined ? '' : `${relativeTime(fetchedAt, deps.clock.now())}에는 출발 전이었습니다. `
    return `상품이 출발했는지 오너클랜에서 확인하지 못했습니다. ${before}승인하면 환불되고, 이미 출발한 상품은 배송됩니다.`
  }
}

const isSupplied = (line: OrderLine): boolean =>
  needsMarketApproval(line) &&
  line.supplierManual === undefined &&
  classifyProductCode(line.sellerProductCode) !== 'unknown'

/** What speaks against the approval. Rejects when the supplier doesn't tell. */
async function askSupplier(
  { status, mayBeBought }: ApprovedByHandDeps,
  store: Store,
  lines: readonly OrderLine[],
  signal: AbortSignal,
): Promise<string | undefined> {
  const idsOf = ({ ownerclan }: OrderLine) => liveLinks(ownerclan?.links).map(({ purchaseId }) => purchaseId)
  const cancelled = new Set<string>()
  for (const id of new Set(lines.flatMap(idsOf))) {
    signal.throwIfAborted()
    const state = classifyOcOrder(await status(store, id))
    if (state === 'shipped') return SENT_ALREADY
    if (state === 'unknown') throw new Error('The supplier has not told the state of a purchase')
    if (state === 'cancelled') cancelled.add(id)
  }
  // Somebody may have bought them since.
  const unbought = lines.filter((line) => idsOf(line).every((id) => cancelled.has(id)))
  for (const order of linesByOrder(unbought).values()) {
    signal.throwIfAborted()
    const found = await mayBeBought(store, order)
    if (found === undefined) throw new Error('The supplier has not told all purchases')
    if (found) return BOUGHT_ELSEWHERE
  }
  return undefined
}
