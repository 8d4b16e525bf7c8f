import { hasLoginCheckFailure } from '../../shared/stores/store-setup'
import type { StoreSetupView } from '../../shared/stores/store-setup-record'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import { MINUTE } from '../../shared/base/time'
import { ask } from '../ui/bridge'
import { SETUP_CHANGED } from '../ui/hooks'

/** A burst of saves and collections is judged once. */
const SETTLE_MS = 300
const SETUP_RECHECK_MS = MINUTE

/** Asks which set-up steps remain whenever that may have changed. */
export function watchSetup(isCurrent: () => boolean, judged: (views: readonly StoreSetupView[]) => void) {
  let views: readonly StoreSetupView[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  let request = 0
  let collected = ''

  function judge() {
    clearTimeout(timer)
    timer = setTimeout(loadSetup, SETTLE_MS)
  }

  async function loadSetup() {
    timer = undefined
    const turn = ++request
    const answer = await ask(kovela.stores.setupAll())
    if (!isCurrent() || turn !== request) return
    if (answer.ok) {
      views = answer.data
      judged(views)
    }
    // A connection that came back tells nobody. A question that failed on the way ends no waiting either.
    if (hasLoginCheckFailure(views)) timer ??= setTimeout(judge, SETUP_RECHECK_MS)
  }

  addEventListener(SETUP_CHANGED, judge)
  judge()
  return {
    judge,
    takeOrders: ({ stores }: OrdersSnapshot) => {
      const states = JSON.stringify(
        stores.map(({ storeId, state, ownerclan }) => [storeId, state, ownerclan?.state]),
      )
      if (states !== collected) judge()
      collected = states
    },
    stop: () => {
      clearTimeout(timer)
      removeEventListener(SETUP_CHANGED, judge)
    },
  }
}
