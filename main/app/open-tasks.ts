import type { MarketplaceType } from '../../shared/market/marketplace'
import type { RegisteredProducts } from '../market/products/catalog'
import type { ProductEdits } from '../market/products/edits'
import { TaskActions } from '../tasks/task-actions'
import { TaskBook } from '../tasks/task-book'
import { TaskCenter, type TaskCenterDeps } from '../tasks/task-center'
import { TaskRegistry } from '../tasks/task-registry'
import type { AppContext } from './app-context'
import type { Life } from './open-life'
import type { Stores } from './open-stores'

export type Tasks = ReturnType<typeof openTasks>

interface TasksOptions {
  stores: Stores
  edits: Readonly<Record<MarketplaceType, ProductEdits>>
  deletion: Pick<TaskCenterDeps, 'isDeletingProducts' | 'deleteProductTargets'>
  catalog: Pick<RegisteredProducts, 'isAbsent' | 'lookup' | 'removeKey'>
}

/** Carries out the supplier's notices in the stores. The notification centre brings them, and says when to try again. */
export function openTasks(
  { clock, file, governor }: AppContext,
  life: Life,
  { stores: { list, marketplaces }, edits, deletion, catalog }: TasksOptions,
) {
  const marketplaceOf = (storeId: string) => marketplaces[list.storeMarkets(storeId)]
  const book = new TaskBook({ file: file('tasks.json'), clock })
  const center = new TaskCenter({ markets: edits, storeMarkets: list.storeMarkets, ...deletion })
  const deps = {
    clock,
    book,
    center,
    catalog,
    listStores: list.listStoresWithAccounts,
    loggedIn: async (storeId: string) =>
      (await marketplaceOf(storeId).checkStatus(storeId)).state === 'logged-in',
  }
  const registry = new TaskRegistry({ ...deps, standing: () => life.lease.standing() })
  const actions = new TaskActions({
    ...deps,
    openInCenter: (storeId, url) => marketplaceOf(storeId).openInCenter(storeId, { url }),
  })
  // What was found out for the seller is saved at the end of the work.
  life.busyWhile(() => book.isWorking)
  return {
    actions,
    retry: registry.retry,
    retryStore: registry.retryStore,
    onChanged: book.onChanged,
    /** For the notification centre. A person may have asked it to look, but nobody waits for what follows. */
    forInbox: {
      attention: book.attention,
      retry: () => governor.detached(() => registry.retry()),
      dispatchMany: (...notices: Parameters<TaskRegistry['dispatchMany']>) =>
        governor.detached(() => registry.dispatchMany(...notices)),
    },
  }
}
