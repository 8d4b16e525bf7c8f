import type { MarketGovernor } from '../../market/traffic/market-governor'
import type { CenterPage } from './center-page'
import type { SmartstoreCenter } from './smartstore-center'

export interface CenterWorkContext {
  /** The store's account id in the center. */
  accountId: string
  /**
   * Runs one batch: the task has the store's account to itself and a page that works for the store. Other work may run
   * between two batches, so do what belongs together in one.
   */
  run: <Result>(task: (page: CenterPage) => Promise<Result>) => Promise<Result>
}

export type WithCenterSession = <Result>(
  storeId: string,
  work: (context: CenterWorkContext) => Promise<Result>,
) => Promise<Result>

/**
 * Long work in the seller center, in batches that share one hidden page:
 *
 *     await withCenterSession(storeId, async ({ run }) => {
 *       for (const batch of batches) await run((page) => page.centerCall(form.call('save', batch)))
 *     })
 */
export const centerSessions =
  (center: SmartstoreCenter, governor: Pick<MarketGovernor, 'yieldUnit'>): WithCenterSession =>
  async (storeId, work) => {
    const store = await center.storeOf(storeId)
    const { accountId } = store
    if (!accountId) throw new Error('스토어에 네이버 계정 ID가 없습니다')
    const job = { label: '스마트스토어 센터 작업', job: '센터 작업', priority: 'product' } as const
    let batches = 0
    let isOver = false
    const run: CenterWorkContext['run'] = async (task) => {
      if (batches++ > 0) await governor.yieldUnit()
      return center.work(store, job, async (page) => {
        if (isOver) throw new Error('The work that this batch belongs to has ended')
        await page.assertChosen()
        return task(page)
      })
    }
    try {
      return await work({ accountId, run })
    } finally {
      isOver = true
    }
  }
