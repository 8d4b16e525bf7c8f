import { groupBy } from '../base/lists'
import { isMarketplace, type MarketplaceType, marketplaces, namesOf } from '../market/marketplace'
import { isCancelClaim } from '../orders/actions/cancellation'
import { isOpenClaim } from '../orders/order-category'
import type { OrderLine } from '../orders/order-line'
import { entryOf } from './per-store'
import type { AppSettings } from '../account/settings-record'
import type { ConvertedStoreSettings, Store } from './store-record'

/** Whether this application runs the store. Others are run from the web edition and only shown here. */
export const isAppManaged = (store: { managedBy?: string } | undefined): boolean => store?.managedBy === 'app'

/** A store that automatic work may touch. One without an id cannot be asked for. */
export const isOurs = (store: Pick<Store, 'managedBy' | 'storeId'>): boolean =>
  isAppManaged(store) && Boolean(store.storeId)

/** Naver for an unknown store, and for old ones, which have no type. */
export const marketOf = (store: Pick<Store, 'marketplaceType'> | undefined): MarketplaceType =>
  store?.marketplaceType ?? 'naver'

/** For comparing: nobody remembers the blanks and capitals of a store's title. */
export const looseTitle = (title: string): string => title.replaceAll(/\s/g, '').toLowerCase()

/** The name by which the SmartStore center knows the store. */
export const naverAccountIdOf = (store: Pick<Store, 'credentials' | 'accountId'>): string | undefined =>
  store.credentials?.naver?.accountId ?? store.accountId

export const centerSetupLabel = (marketplaceType: string): string | undefined =>
  isMarketplace(marketplaceType) ? marketplaces[marketplaceType].centerSetup : undefined

/**
 * Whether the seller chose the templates or addresses that products need. The center's own defaults do not count: a
 * new store, or one that ships from abroad, would get wrong ones.
 */
export function centerSetupSaved(settings: AppSettings, storeId: string, marketplaceType: string): boolean {
  switch (marketplaceType) {
    case 'toss': {
      const chosen = entryOf(settings.tossTemplates, storeId)
      return Boolean(chosen?.deliveryTemplateId && chosen.exchangeRefundTemplateId)
    }
    case 'naver': {
      const chosen = entryOf(settings.naverAddresses, storeId)
      return Boolean(chosen?.releaseAddressId && chosen.returnAddressId)
    }
    case 'st11': {
      const chosen = entryOf(settings.st11Delivery, storeId)
      return (
        chosen !== undefined &&
        [chosen.sendAddressSeq, chosen.returnAddressSeq, chosen.sendCloseTemplateNo].every((id) => id > 0) &&
        [chosen.returnFee, chosen.exchangeFee].every((fee) => Number.isFinite(fee) && fee >= 0)
      )
    }
    default:
      return true
  }
}

/** What the seller must still enter before the store can work. */
export function missingOperatingInfo(
  ownerclanUserName: string | undefined,
  hasOwnerclanPassword: boolean,
  centerSetup?: { marketplaceType: string; saved: boolean },
): string[] {
  const missing = ownerclanUserName?.trim() && hasOwnerclanPassword ? [] : ['오너클랜 계정']
  const label = centerSetup?.saved === false ? centerSetupLabel(centerSetup.marketplaceType) : undefined
  return label === undefined ? missing : [...missing, label]
}

const clamp = (least: number, most: number, standard: number) => (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value)
    ? Math.min(most, Math.max(least, Math.round(value)))
    : standard

export const clampMargin = clamp(0, 100, 10)
const clampRotateInterval = clamp(1, 30, 7)
export const clampRotateCount = clamp(1, 500, 100)
export const clampFillCount = clamp(1, 5000, 1000)

/**
 * The settings of a store that was run from the web edition until now. Those that the seller made here before are kept.
 * Automatic ordering is on if it was on in either place, and leaves out orders paid before the import.
 */
export function mergeConvertedSettings(
  current: AppSettings,
  storeId: string,
  previous: ConvertedStoreSettings,
  convertedAt: number,
): Required<Pick<AppSettings, 'autoOrderStores' | 'autoRotateStores' | 'autoFillStores'>> {
  const order = entryOf(current.autoOrderStores, storeId)
  const rotate = entryOf(current.autoRotateStores, storeId)
  const fill = entryOf(current.autoFillStores, storeId)
  return {
    autoOrderStores: {
      ...current.autoOrderStores,
      [storeId]: {
        enabled: order === undefined || order.enabled || previous.autoOrderEnabled === true,
        minMarginRate: order?.minMarginRate ?? clampMargin(previous.minMarginRate),
        enabledAt: Math.max(order?.enabledAt ?? 0, convertedAt),
      },
    },
    autoRotateStores: {
      ...current.autoRotateStores,
      [storeId]: rotate ?? {
        enabled: previous.autoRotateEnabled === true,
        intervalDays: clampRotateInterval(previous.autoRotateIntervalDays),
        count: clampRotateCount(previous.autoRotateCount),
      },
    },
    autoFillStores: {
      ...current.autoFillStores,
      [storeId]: fill ?? {
        enabled: previous.autoFillEnabled === true,
        mode: previous.autoFillTargetCount ? 'count' : 'limit',
        count: clampFillCount(previous.autoFillTargetCount),
      },
    },
  }
}

type PaidLine = Pick<
  OrderLine,
  'storeId' | 'paidAt' | 'productOrderStatus' | 'claimStatus' | 'isPartClaim' | 'invoiceNo' | 'ownerclan'
>

/** Whether nothing must be bought for the line any more, or not before the seller has answered the buyer. */
const isTakenBack = (line: PaidLine) =>
  isCancelClaim(line) && (!line.isPartClaim || isOpenClaim(line.claimStatus))

/**
 * Orders that were paid before their store was imported and have no supplier order yet. Automatic ordering leaves
 * them to the seller. The map has the time of each store's import.
 */
export const filterPreConvertedOrders = <Line extends PaidLine>(
  orders: readonly Line[],
  convertedStoreMap: ReadonlyMap<string, number>,
): Line[] =>
  orders.filter(
    (line) =>
      line.paidAt !== undefined &&
      line.paidAt < (convertedStoreMap.get(line.storeId) ?? 0) &&
      line.productOrderStatus === 'PAYED' &&
      !isTakenBack(line) &&
      !line.invoiceNo &&
      line.ownerclan?.state === 'not-ordered',
  )

/** A dismissed notice stays hidden while its orders become fewer, and returns with the first new one. */
export const preAddNoticeDismissed = (current: readonly string[], dismissed: readonly string[]): boolean =>
  current.length > 0 && current.every((id) => dismissed.includes(id))

const titles = new Intl.Collator('ko', { numeric: true })

/** For lists to choose from: collections put the store that was read last at the end. */
export const storesByTitle = <Store extends { title: string }>(stores: readonly Store[]): Store[] =>
  stores.toSorted((one, other) => titles.compare(one.title, other.title))

/** What a list of these stores calls each. Many sellers have the same name on all marketplaces. */
export function distinctTitles<Of extends Pick<Store, 'title' | 'marketplaceType'>>(stores: readonly Of[]) {
  const named = groupBy(stores, ({ title }) => looseTitle(title))
  return (store: Of): string => {
    const { title } = store
    const isAlone = (named.get(looseTitle(title))?.length ?? 0) < 2
    return isAlone ? title : `${title} · ${namesOf(marketOf(store)).name}`
  }
}

/**
 * Whether somebody means this store. Where stores have the same name, its title may already end with the marketplace; it
 * is known with and without it.
 */
export function isCalled(
  { title, marketplace }: { title: string; marketplace?: MarketplaceType },
  name: string,
): boolean {
  const market = marketplace === undefined ? '' : looseTitle(` · ${namesOf(marketplace).name}`)
  const full = looseTitle(title)
  const plain = market !== '' && full.endsWith(market) ? full.slice(0, -market.length) : full
  return [plain, plain + market].includes(looseTitle(name))
}
