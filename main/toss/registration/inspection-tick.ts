import type { LoginStatus } from '../../../shared/market/login'
import type { Store } from '../../../shared/stores/store-record'
import { isOurs, marketOf } from '../../../shared/stores/stores'
import type { Clock } from '../../base/clock'
import { codeOf, messageOf } from '../../base/errors'
import { classifyFollowUp } from '../../diagnostics/classify'
import { diag } from '../../diagnostics/diag'
import type { ProductOperations } from '../../market/product-operations'

interface InspectionTickDeps {
  listStores: () => Promise<readonly Store[]>
  /** The store's products are being changed, or a person is logging in to it. */
  isBusy: (storeId: string) => boolean
  /** Work on products of any store is under way. */
  isCenterBusy: () => boolean
  checkStatus: (storeId: string) => Promise<LoginStatus>
  productOperations: Pick<
    ProductOperations,
    'beginCenterProductOperation' | 'beginInTurn' | 'registerInSteps'
  >
  /** Whether anything of the store is followed. */
  isFollowing: (storeId: string) => boolean
  pass: (storeId: string, idle: (until?: number) => Promise<void>) => Promise<void>
  clock: Pick<Clock, 'now' | 'sleep'>
  /** Carries out what waits in the store. */
  runTasks: (storeId: string) => Promise<void>
}

/** Looks after the products of all stores that Toss inspects, except where something else is under way. */
export function inspectionTick(deps: InspectionTickDeps) {
  const isFree = (storeId: string) => !deps.isCenterBusy() && !deps.isBusy(storeId)
  const look = async (storeId: string) => {
    if (!isFree(storeId) || !deps.isFollowing(storeId)) return
    if ((await deps.checkStatus(storeId)).state !== 'logged-in' || !isFree(storeId)) return
    const { clock, productOperations, runTasks, pass } = deps
    let end = productOperations.beginCenterProductOperation(storeId, 'register')
    const endSteps = productOperations.registerInSteps(storeId)
    const idle = async (until = 0) => {
      end()
      await runTasks(storeId)
      await clock.sleep(Math.max(0, until - clock.now()))
      end = await productOperations.beginInTurn(storeId, 'register')
    }
    try {
      await pass(storeId, idle)
      diag.touch('toss', 'inspection')
    } finally {
      endSteps()
      end()
    }
  }
  return async () => {
    const stores = await deps.listStores()
    for (const { storeId } of stores.filter((store) => isOurs(store) && marketOf(store) === 'toss')) {
      try {
        await look(storeId)
      } catch (error) {
        // Somebody has begun something else between two products. The next pass goes on.
        if (codeOf(error) === 'PRODUCTS_BUSY') continue
        diag.log({
          level: 'warn',
          area: 'toss',
          operation: 'inspection',
          storeId,
          code: 'INSPECTION_FAILED',
          message: messageOf(error, '토스 검수 추적 실패'),
          cls: classifyFollowUp(error),
        })
      }
    }
  }
}
