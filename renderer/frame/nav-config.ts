/*
 * Holds the menu as a table of groups and items whose `badge` and `children` functions take
 * everything they need from one NavContext. The two store functions join the snapshot's
 * collections, the login statuses and the store rows by `storeId`, and in both a login status
 * outranks what a collection tells. The table itself keeps no state, so the same context gives the
 * same menu. `defaultStoreId` stands apart from it and picks a store from the rows and a
 * remembered id.
 */
import { distinctTitles, isAppManaged } from '../../shared/stores/stores'
import type { StoreListRow } from '../../shared/stores/store-record'
import { shownInquiries } from '../../shared/inquiries/inquiry-list'
import type { InquiriesSnapshot } from '../../shared/inquiries/inquiry-record'
import type { LoginState, LoginStatus } from '../../shared/market/login'
import { isMarketplace, namesOf } from '../../shared/market/marketplace'
import type { OrdersSnapshot, StoreCollection } from '../../shared/orders/snapshot'
import { isAnyRead, type ShownOrder } from '../../shared/orders/shown-orders'
import type { GuideDoc } from '../ui/guide-link'
import type { IconId } from '../ui/icons'

/**
 * The one list from which PageId is derived. An id added here also needs a title in `pageTitles`,
 * or the code does not compile, while Pages fills in a quiet page for an id that no screen builds.
 */
export const pageIds = [
  'orders',
  'inquiries',
  'products',
  'stores',
  'app-settings',
  'account',
  'diagnostics',
  'reports',
] as const

export type PageId = (typeof pageIds)[number]

export const pageTitles: Readonly<Record<PageId, string>> = {
  orders: '주문관리',
  inquiries: '문의관리',
  products: '상품관리',
  stores: '스토어',
  'app-settings': '앱 설정',
  account: '내 계정',
  diagnostics: '앱 상태',
  reports: '신고 내역',
}

/** The data behind the counts and store entries of the menu. */
export interface NavContext {
  snapshot?: OrdersSnapshot
  orders: readonly ShownOrder[]
  inquiries?: InquiriesSnapshot
  /**
   * By store id. A store without an entry is judged by its collection in the snapshot instead.
   */
  connections: ReadonlyMap<string, LoginStatus>
  stores: readonly StoreListRow[]
  /** On the stores page only. */
  selectedStore?: string
  newReports: number
}

export interface StoreNavEntry {
  storeId: string
  label: string
  /** With its marketplace where other stores have the same name. */
  distinctLabel: string
  market: string
  state: LoginState | 'unknown'
  selected: boolean
  missingInfo: readonly string[]
  setupIncomplete: boolean
}

export interface NavItem {
  id: PageId
  icon: IconId
  /**
   * Undefined draws no count at all, whereas 0 is drawn as a number.
   */
  badge: (context: NavContext) => number | undefined
  children?: (context: NavContext) => StoreNavEntry[]
}

export interface NavGroup {
  /** Empty for none. */
  group: string
  /** Stands at the foot of the menu. */
  bottom?: boolean
  links?: { doc: GuideDoc; label: string; icon: IconId }[]
  /** Also shows the items as tabs above the page. */
  tabs?: boolean
  items: NavItem[]
}

export const navigation: readonly NavGroup[] = [
  {
    group: '주문',
    items: [
      {
        id: 'orders',
        icon: 'orders',
        // Once orders have been read, 0 is an answer worth showing, so it is not turned into
        // undefined as in the other badges.
        badge: ({ snapshot, orders }) =>
          isAnyRead(snapshot) ? orders.filter(({ flags }) => flags.actionable).length : undefined,
      },
    ],
  },
  {
    group: '상품',
    items: [
      {
        id: 'products',
        icon: 'package',
        // Counts stores, not missing entries: one store that lacks three things adds 1.
        badge: ({ stores }) =>
          stores.filter((store) => isAppManaged(store) && store.registerSetupMissing?.length).length ||
          undefined,
      },
    ],
  },
  {
    group: '고객',
    items: [
      {
        id: 'inquiries',
        icon: 'chat',
        badge: ({ inquiries }) => (inquiries && shownInquiries(inquiries).length) || undefined,
      },
    ],
  },
  {
    group: '스토어관리',
    items: [
      {
        id: 'stores',
        icon: 'store',
        // A count above 0 also opens the list of stores in the side menu, as long as nothing else
        // has opened or closed it.
        badge: (context) => countTroubledStores(context) || undefined,
        children: storeEntries,
      },
    ],
  },
  {
    group: '',
    bottom: true,
    links: [{ doc: 'quick-start', label: '사용 가이드', icon: 'help' }],
    items: [
      { id: 'app-settings', icon: 'settings', badge: () => undefined },
      {
        id: 'reports',
        icon: 'flag',
        badge: ({ newReports }) => newReports || undefined,
      },
    ],
  },
]

const lacksInformation = ({ missingInfo, setupIncomplete }: StoreListRow) =>
  (missingInfo?.length ?? 0) > 0 || setupIncomplete === true

/**
 * Missing rows give an empty map. Of two rows with the same id, the later one stays.
 */
const byStore = <Row extends { storeId: string }>(rows: readonly Row[] = []) =>
  new Map(rows.map((row) => [row.storeId, row]))

/**
 * Takes the ids from three sources and counts each store once. Say a and b have collections that
 * are ok, b and c have connections, b's logged in and c's logged out, and a lacks information: of
 * a, b and c, a and c are troubled, which gives 2. A row that lacks nothing and has neither
 * collection nor connection is not counted.
 */
function countTroubledStores({ snapshot, connections, stores }: NavContext): number {
  const collections = byStore(snapshot?.stores)
  const lacking = new Set(stores.filter(lacksInformation).map(({ storeId }) => storeId))
  const isTroubled = (storeId: string) => {
    const connection = connections.get(storeId)
    const collection = collections.get(storeId)
    // A connection decides alone where there is one: a store that is logged out now counts as
    // troubled even if its last collection was ok.
    const connected = connection ? connection.state === 'logged-in' : collection?.state === 'ok'
    return lacking.has(storeId) || !connected || collection?.ownerclan?.state === 'error'
  }
  return [...new Set([...collections.keys(), ...connections.keys(), ...lacking])].filter(isTroubled).length
}

function storeEntries({ snapshot, connections, stores, selectedStore }: NavContext): StoreNavEntry[] {
  const collections = byStore(snapshot?.stores)
  const ours = stores.filter(isAppManaged)
  // Gets only the stores that the menu lists, so a title shared with an unlisted store does not
  // make it longer.
  const titleOf = distinctTitles(ours)
  return ours.map((store) => ({
    storeId: store.storeId,
    label: store.title,
    distinctLabel: titleOf(store),
    market: namesOf(store.marketplaceType).name,
    state: connections.get(store.storeId)?.state ?? stateOfCollection(collections.get(store.storeId)),
    selected: store.storeId === selectedStore,
    missingInfo: store.missingInfo ?? [],
    setupIncomplete: store.setupIncomplete === true,
  }))
}

/** What a collection tells about the store's login. */
export function stateOfCollection(collection?: StoreCollection): StoreNavEntry['state'] {
  // Only three collection states say something definite about the login. Any other state, and a
  // store without a collection, becomes 'unknown' and not an error.
  const state = collection?.state
  if (state === 'ok') return 'logged-in'
  return state === 'logged-out' || state === 'wrong-account' ? state : 'unknown'
}

/** The store that a page opens with. */
export function defaultStoreId(
  stores: readonly StoreListRow[],
  remembered: string | null,
): string | undefined {
  // A remembered id counts only while its store is still in this list. Otherwise the first store
  // of a marketplace is taken, in the order of the rows, and undefined is returned if there is
  // none.
  const ours = stores.filter(isAppManaged)
  const known = ours.find(({ storeId }) => storeId === remembered)
  return (known ?? ours.find(({ marketplaceType }) => isMarketplace(marketplaceType)))?.storeId
}
