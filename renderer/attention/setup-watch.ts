import { hasLoginCheckFailure } from '../../shared/stores/store-setup'
import type { StoreSetupView } from '../../shared/stores/store-setup-record'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import { MINUTE } from '../../shared/base/time'
import { ask } from '../ui/bridge'
import { SETUP_CHANGED } from '../ui/hooks'

/** Several changes within this time cause only one check. */
const SETTLE_MS = 300
const SETUP_RECHECK_MS = MINUTE

/** Reads the remaining set-up steps whenever they may have changed, and hands over none before `ready`. */
export function watchSetup(
  isCurrent: () => boolean,
  ready: Promise<void>,
  judged: (views: readonly StoreSetupView[]) => void,
) {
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
    const [answer] = await Promise.all([ask(kovela.stores.setupAll()), ready])
    if (!isCurrent() || turn !== request) return
    if (answer.ok) {
      views = answer.data
      judged(views)
    }
    // No event says that a login can be checked again, so this polls, even after a failed request.
    if (hasLoginCheckFailure(views)) timer ??= setTimeout(judge, SETUP_RECHECK_MS)
  }

  addEventListener(SETUP_CHANGED, judge)
  judge()
  return {
    judge,
    takeOrders: ({ stores }: Pick<OrdersSnapshot, 'stores'>) => {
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
