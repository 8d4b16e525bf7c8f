import { HOUR, MINUTE } from '../base/time'

/*
 * The forms that all answers to AI agents share. A missing key means that something does not apply, and null that we do
 * not know it: an agent would take 0 for a fact.
 */

/** Korean time, wherever this computer is. */
export function formatKst(time: number | undefined, seconds = false): string | null {
  if (time === undefined || !Number.isFinite(time) || time === 0) return null
  const text = new Date(time + 9 * HOUR).toISOString().replace('T', ' ')
  return text.slice(0, seconds ? 19 : 16)
}

export function formatWaitingTime(milliseconds: number): string {
  if (!(milliseconds >= 0) || !Number.isFinite(milliseconds)) return '0분'
  const minutes = Math.floor(milliseconds / MINUTE)
  if (minutes < 60) return `${minutes}분`
  const hours = Math.floor(minutes / 60)
  const [whole, rest, units] =
    hours < 24 ? [hours, minutes % 60, ['시간', '분']] : [Math.floor(hours / 24), hours % 24, ['일', '시간']]
  return rest === 0 ? `${whole}${units[0]}` : `${whole}${units[0]} ${rest}${units[1]}`
}

/** Leaves the first and the last letter of a customer's name. */
export function maskName(name: string): string {
  const letters = Array.from(name.trim())
  const [first = '', second] = letters
  if (second === undefined) return first && '*'
  return letters.length === 2 ? `${first}*` : `${first}${'*'.repeat(letters.length - 2)}${letters.at(-1)}`
}

/** Marketplaces mask some of them already. */
export const maskInquiryWriter = (writer: string | undefined): string =>
  writer ? `${writer.trim().slice(0, 2)}***` : ''

/** Also those that marketplaces lend, however buyers write them. Numbers of orders and parcels have no such form. */
const PHONE = /(?<![\d-])\(?(?:\+82[ )-]?0?|0)\d{1,3}[ .)–—ㅡ-]{0,3}\d{3,4}[ .–—ㅡ-]{0,3}\d{4}(?![\d-])/g

/** Buyers write theirs into questions. The sellers are told that none is given to an AI program. */
export const withoutPhones = (text: string): string => text.replace(PHONE, '[전화번호]')

interface CollectionBasis {
  /** When the last whole collection ended. */
  collectedAt: string | null
  ageMinutes: number | null
  nextRunAt: string | null
  running: boolean
  note?: string
}

interface Collected {
  running: boolean
  collectedAt?: number
  nextRunAt?: number
  /** Why the last collection has read nothing. */
  failure?: string
}

/** How old an answer is. */
export function getBasis(
  { running, collectedAt, nextRunAt, failure }: Collected,
  now: number,
): CollectionBasis {
  const known = collectedAt !== undefined && collectedAt > 0 && Number.isFinite(collectedAt)
  const notes = [known ? '' : '아직 수집 전입니다', (!running && failure) || ''].filter(Boolean)
  return {
    collectedAt: known ? formatKst(collectedAt) : null,
    ageMinutes: known ? Math.max(0, Math.floor((now - collectedAt) / MINUTE)) : null,
    nextRunAt: formatKst(nextRunAt),
    running,
    ...(notes.length > 0 && { note: notes.join('. ') }),
  }
}

interface PagedList<Item> {
  total: number
  limit: number
  offset: number
  hasMore: boolean
  items: Item[]
}

export interface Paging {
  limit?: number
  offset?: number
}

/** Agents cut longer answers, or refuse them. */
export const LONGEST = 24_000

/** The first of these records, as many as an agent can read at once, but at least one. */
export function readable<Item>(items: readonly Item[], room = LONGEST): Item[] {
  let left = room
  const tooMany = items.findIndex((item) => (left -= (JSON.stringify(item) ?? '').length + 1) < 0)
  return items.slice(0, tooMany === -1 ? undefined : Math.max(1, tooMany))
}

/**
 * Shortens the options of products, so that all of them fit. `moreOptions` tells how many are missing: an agent can ask for
 * that product alone.
 */
export function withReadableOptions<Product extends { productCode: string; options?: readonly unknown[] }>(
  products: readonly Product[],
) {
  const others = JSON.stringify(products.map((product) => ({ ...product, options: undefined }))).length
  const room = (LONGEST - others) / products.length
  return products.map((product) => {
    const { options = [] } = product
    const shown = readable(options, room)
    if (shown.length === options.length) return product
    return { ...product, options: shown, moreOptions: options.length - shown.length }
  })
}

interface StoresView {
  stores: readonly { storeId: string; title: string }[]
}

/** Names the stores that an answer has no room for. Its totals count them all the same. */
export function withReadableStores<View extends StoresView>(view: View) {
  const stores = readable<View['stores'][number]>(view.stores)
  if (stores.length === view.stores.length) return view
  const others = view.stores.slice(stores.length).map(({ storeId, title }) => ({ storeId, title }))
  return {
    ...view,
    stores,
    notShown: { note: '답이 길어 뺐습니다. 스토어를 지정해 하나씩 조회하세요', stores: others },
  }
}

/** Only the items of this page are made into what the agent gets. A page that would be too long ends earlier. */
export function page<Item, Shown>(
  items: readonly Item[],
  asked: Paging,
  show: (item: Item) => Shown,
  room = LONGEST,
): PagedList<Shown> {
  const limit = Math.min(100, Math.max(1, asked.limit ?? 20))
  const offset = Math.max(0, asked.offset ?? 0)
  const shown = items.slice(offset, offset + limit).map(show)
  const fitting = readable(shown, room)
  const size = fitting.length < shown.length ? fitting.length : limit
  return {
    total: items.length,
    limit: size,
    offset,
    hasMore: offset + size < items.length,
    items: fitting,
  }
}

interface StoreState {
  storeId: string
  title: string
  state: string
  message?: string
}

type ExcludedStore = StoreState

/** True for every store when the agent names none. */
export const isAsked =
  (storeId: string | undefined) =>
  (one: { storeId: string }): boolean =>
    !storeId || one.storeId === storeId

const excludedStore = ({ storeId, title, state, message }: StoreState): ExcludedStore => ({
  storeId,
  title,
  state,
  message,
})

/** Stores of which we know nothing new. They are named, because they would count as zero otherwise. */
export const getExcludedStores = (
  { stores }: { stores: readonly StoreState[] },
  storeId?: string,
): ExcludedStore[] =>
  stores.filter((store) => store.state !== 'ok' && isAsked(storeId)(store)).map(excludedStore)

/** The key `excluded`, unless there is nothing to say. */
export const withExcluded = (excluded: ExcludedStore[]): { excluded?: ExcludedStore[] } =>
  excluded.length > 0 ? { excluded } : {}

/** Divides the asked stores into those that were collected and all others. */
export function getStoreScope<Store extends StoreState>(
  orders: { stores: readonly Store[] },
  inquiries: { stores: readonly StoreState[] } | undefined,
  storeId?: string,
): { okStores: Store[]; excluded: ExcludedStore[] } {
  const excluded = getExcludedStores(orders, storeId)
  const named = new Set(excluded.map((store) => store.storeId))
  const failedInquiries = inquiries === undefined ? [] : getExcludedStores(inquiries, storeId)
  return {
    okStores: orders.stores.filter((store) => store.state === 'ok' && isAsked(storeId)(store)),
    excluded: [
      ...excluded,
      ...failedInquiries
        .filter((store) => !named.has(store.storeId))
        .map((store) => ({
          ...store,
          message: store.message ? `문의: ${store.message}` : '문의 수집 실패',
        })),
    ],
  }
}
