import { isOurs } from '../../../shared/stores/stores'
import type { Store } from '../../../shared/stores/store-record'
import { messageOf } from '../../base/errors'
import { classifyFollowUp } from '../../diagnostics/classify'
import { diag } from '../../diagnostics/diag'
import type { TaskCenter } from '../task-center'

export interface StoreLookDeps {
  listStores: () => Promise<readonly Store[]>
  loggedIn: (storeId: string) => Promise<boolean>
  center: Pick<TaskCenter, 'busy' | 'findMany'>
}

interface Asked {
  /** For the log, what was not looked at. */
  what: string
  /** The supplier's codes of the products that each store is to be asked for. */
  codes: ReadonlyMap<string, { keys: () => Iterable<string> }>
}

/**
 * Calls `look` for each store that has codes, is logged in, and in which nothing else works on the products. One that fails
 * keeps no other waiting.
 */
export async function lookInFreeStores(
  { listStores, loggedIn, center }: StoreLookDeps,
  { what, codes }: Asked,
  look: (storeId: string, itemKeys: string[]) => Promise<unknown>,
) {
  for (const { storeId } of (await listStores()).filter(isOurs)) {
    const itemKeys = [...(codes.get(storeId)?.keys() ?? [])]
    if (itemKeys.length === 0) continue
    try {
      if ((await loggedIn(storeId)) && center.busy(storeId) === undefined) await look(storeId, itemKeys)
    } catch (error) {
      const message = `${what} 확인하지 못했습니다(다음에 이어 감): ${messageOf(error)}`
      const entry = { area: 'app', operation: 'stock-tasks', code: 'PRODUCTS_UNCHECKED' } as const
      diag.log({ level: 'warn', ...entry, message, storeId, cls: classifyFollowUp(error) })
    }
  }
}
