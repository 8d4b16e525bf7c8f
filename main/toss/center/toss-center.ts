import type { Shell, WebPage } from '../../../platform/shell'
import { SECOND } from '../../../shared/base/time'
import type { CollectorStore } from '../../../shared/stores/store-record'
import type { Clock } from '../../base/clock'
import type { AnswerGuard } from '../../market/answer-guard'
import { deadline } from '../../market/center-deadline'
import { CenterWork, storeIn } from '../../market/center-work'
import { governedLoad, queueRequests } from '../../market/governed-page'
import { LoggedOutError, type MarketGovernor } from '../../market/market-governor'
import type { MarketSessionApi } from '../../market/market-session'
import type { AccountQueue, TossAccounts } from '../accounts/toss-accounts'
import { CENTER, isCenterPage, isLoginPage } from '../hosts'
import { TossPage } from './toss-page'

interface TossCenterDeps {
  clock: Pick<Clock, 'now'>
  governor: MarketGovernor
  shell: Pick<Shell, 'openHiddenPage'>
  guard: AnswerGuard
  accounts: TossAccounts
  session: Pick<MarketSessionApi, 'isLoginOpen'>
  /** The stores as they are now, so that work never uses a store as it was. */
  listStores: () => Promise<readonly CollectorStore[]>
}

type TossWork = CenterWork<CollectorStore, TossPage>

/**
 * The two ways into the Toss seller center, for all hidden work there:
 *
 *     const rooms = await center.orders.work(storeId, { label: '문의 조회', priority: 'inquiry' }, (page) =>
 *       page.call('/v3/shopping-chat/rooms?filter=ALL&size=20'),
 *     )
 *
 * `label` appears in messages about time-outs. Each account has a page for each of the two ways, which stays open for
 * the next work. Nothing inside `work` may begin other work of the same way in the same account: it would wait for itself.
 */
export interface TossCenter {
  /** Orders, their actions, inquiries, delivery templates and sales figures. */
  orders: TossWork
  /** Everything else. It may take long, and orders don't wait for it. */
  products: TossWork
}

const market = 'toss'

export function openTossCenter(deps: TossCenterDeps): TossCenter {
  const { clock, governor, shell, guard, accounts, session, listStores } = deps
  const openedAt = new WeakMap<WebPage, number>()

  const workWith = ({ lock, pages }: AccountQueue, lockKind: string): TossWork =>
    new CenterWork({
      governor,
      lock,
      pages,
      session: {
        slots: accounts.slots,
        isLoginOpen: session.isLoginOpen,
        checkStatus: (storeId) => accounts.statusForWork(storeId),
      },
      async openPage(slot) {
        const now = clock.now()
        const page = await shell.openHiddenPage(slot.partition)
        openedAt.set(page, now)
        return page
      },
      center: {
        market,
        lockKind,
        storeOf: storeIn(listStores),
        enter: (page) =>
          governedLoad(governor, market, page, () =>
            deadline(
              () => page.load(CENTER, { timeoutMs: 31 * SECOND }),
              30 * SECOND,
              '토스쇼핑 페이지 로드 시간 초과 (30초)',
            ),
          ),
        canReuse: (page) => isCenterPage(page.url()) && !isLoginPage(page.url()),
        async workFor(page, store, { slotId, partition }, label) {
          const slot = accounts.slots.get(store.storeId)
          const merchantId = accounts.merchantIdOf(store.storeId)
          if (isLoginPage(page.url())) accounts.loggedOut({ slotId, partition }, openedAt.get(page) ?? 0)
          const isReady = isCenterPage(page.url()) && !isLoginPage(page.url())
          if (!isReady || slot?.slotId !== slotId || merchantId === undefined)
            throw new LoggedOutError(market)
          // The center may have loaded a page anew since it was used last.
          await queueRequests(governor, market, page)
          const { merchantUserId } = await accounts.accountForWork(slot)
          return new TossPage({
            governor,
            guard,
            page,
            store,
            merchantId,
            merchantUserId,
            label,
            inDoubt: () => accounts.forgetCheck(slot),
          })
        },
      },
    })

  return {
    orders: workWith(accounts.queues.orders, 'toss-orders'),
    products: workWith(accounts.queues.products, 'toss-products'),
  }
}
