import type { WebPage } from '../../../platform/shell'
import { Cleanup } from '../../base/cleanup'
import { governor } from '../../market/market-governor'
import type { AccountSlot } from '../../market/market-session'
import type { CenterAccess } from './center-access'
import { isStillWorking } from './center-call'
import { switchChannel } from './center-channel'
import { getOrderCollectorContext } from '../collection/collector-context'

export interface CenterWorkContext {
  /** The store's account id in the center. */
  accountId: string
  /**
   * One batch: the task has the store's account to itself and a page that works for the store. Between two batches
   * other work gets its turn, so what must stay together belongs into one.
   */
  run: <Result>(task: (page: WebPage) => Promise<Result>) => Promise<Result>
}

export type WithCenterSession = <Result>(
  storeId: string,
  work: (context: CenterWorkContext) => Promise<Result>,
) => Promise<Result>

/**
 * Long work in the seller center, in batches that share one hidden page:
 *
 *     await withCenterSession(storeId, async ({ run }) => {
 *       for (const batch of batches) await run((page) => centerCall(page, storeId, form.call('save', batch)))
 *     })
 */
export const centerSessions =
  (center: CenterAccess): WithCenterSession =>
  async (storeId, work) => {
    const { store, pageUrl } = await getOrderCollectorContext(storeId)
    const { accountId } = store
    if (!accountId) throw new Error('스토어에 네이버 계정 ID 가 없습니다')
    const cleanup = new Cleanup()
    let batches = 0
    let open: { page: WebPage; partition: string } | undefined

    const pageOf = async (slot: AccountSlot): Promise<WebPage> => {
      // After a new login the store may stand on another account's session.
      if (open?.partition === slot.partition && !open.page.isDestroyed()) return open.page
      open?.page.destroy()
      const page = await center.openPage(slot)
      // Ends it at once when the work has ended meanwhile.
      cleanup.add(() => page.destroy())
      open = { page, partition: slot.partition }
      try {
        await center.enter(page, pageUrl)
      } catch (error) {
        page.destroy()
        throw error
      }
      return page
    }

    const run: CenterWorkContext['run'] = async (task) => {
      if (batches++ > 0) await governor.yieldUnit()
      const job = {
        label: '스마트스토어 센터 작업',
        job: '센터 작업',
        priority: governor.currentPriority() ?? 'product',
      }
      return center.inSlot(storeId, job, async (slot) => {
        await center.assertLoggedIn(storeId, slot)
        const page = await pageOf(slot)
        try {
          await switchChannel(page, store)
          return await task(page)
        } finally {
          // It would go on under the store that has the account next.
          if (isStillWorking(page)) page.destroy()
        }
      })
    }
    try {
      return await work({ accountId, run })
    } finally {
      cleanup.run()
    }
  }
