import type { Shell, WebPage } from '../../../platform/shell'
import { SECOND } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'
import type { AnswerGuard } from '../../market/center/answer-guard'
import { centerAway } from '../../market/center/center-away'
import { deadline } from '../../market/center/center-deadline'
import { CenterWork, type SellerCenter } from '../../market/center/center-work'
import { governedLoad, queueRequests } from '../../market/traffic/governed-page'
import { LoggedOutError, type MarketGovernor } from '../../market/traffic/market-governor'
import type { AccountSlot } from '../../market/market-session'
import type { TossAccounts, TossStore } from '../accounts/toss-accounts'
import { CENTER, isCenterPage, isLoginPage } from '../hosts'
import { TossPage } from './toss-page'

interface TossCenterDeps {
  clock: Pick<Clock, 'now'>
  governor: MarketGovernor
  guard: AnswerGuard
  shell: Pick<Shell, 'openHiddenPage'>
  accounts: TossAccounts
  isLoginOpen: (storeId: string) => boolean
}

type TossWork = CenterWork<TossStore, TossPage>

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
  const { clock, governor, shell, accounts, isLoginOpen } = deps
  const openedAt = new WeakMap<WebPage, number>()
  const session = {
    slots: accounts.slots,
    isLoginOpen,
    checkStatus: (storeId: string) => accounts.statusForWork(storeId),
  }
  const openPage = async (slot: AccountSlot) => {
    const now = clock.now()
    const page = await shell.openHiddenPage(slot.partition)
    openedAt.set(page, now)
    return page
  }
  const workIn = (lane: 'orders' | 'products'): TossWork => {
    const center = sellerCenter(deps, lane, (page) => openedAt.get(page) ?? 0)
    return new CenterWork({ governor, session, openPage, center, ...accounts.queues[lane] })
  }
  return { orders: workIn('orders'), products: workIn('products') }
}

const sellerCenter = (
  { governor, guard, accounts }: TossCenterDeps,
  lane: 'orders' | 'products',
  openedAt: (page: WebPage) => number,
): SellerCenter<TossStore, TossPage> => ({
  market,
  lockKind: `toss-${lane}`,
  async storeOf(storeId) {
    const store = accounts.storeOf(storeId)
    if (store === undefined) throw new LoggedOutError(market)
    return store
  },
  enter: (page) =>
    governedLoad(governor, market, page, () =>
      deadline(
        governor.clock,
        () => page.load(CENTER, { timeoutMs: 31 * SECOND }),
        30 * SECOND,
        '토스쇼핑 페이지 로드 시간 초과 (30초)',
      ),
    ),
  forgetLogin: (slot) => accounts.forgetCheck(slot),
  canReuse: async (page) => showsCenter(page) && (await isAlive(page)),
  async workFor(page, store, slot, label) {
    if (isLoginPage(page.url())) {
      accounts.loggedOut(slot, openedAt(page))
      throw new LoggedOutError(market)
    }
    if (!showsCenter(page)) throw centerAway(market)
    // The center may have loaded a page anew since it was used last.
    await queueRequests(governor, market, page)
    const { merchantUserId } = await accounts.accountForWork(slot)
    const inDoubt = () => accounts.forgetCheck(slot)
    const isLong = lane === 'products'
    return new TossPage({ governor, guard, page, store, merchantUserId, label, inDoubt, isLong })
  },
})

const showsCenter = (page: WebPage) => isCenterPage(page.url()) && !isLoginPage(page.url())

/** A page may crash or hang while nobody uses it. The next request must not be lost there. */
const isAlive = (page: WebPage): Promise<boolean> =>
  page.run('true', { timeoutMs: 3 * SECOND }).then(
    () => true,
    () => false,
  )
