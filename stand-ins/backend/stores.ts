/*
 * Lists, changes, removes, creates and converts the stores of the calling account. The routes for
 * a single store get it through `storeOf`, which refuses the call before anything is changed.
 * Stores are edited in place, so the next read shows the change. A store made here starts as the
 * app's own, while conversion turns a web store into one and hands back its former settings.
 */
import { randomUUID } from 'node:crypto'
import type {
  Store,
  StoreConvertRequest,
  StoreCreateRequest,
  StoreCredentials,
} from '../../shared/stores/store-record'
import { isRecord } from '../../shared/base/checks'
import { type Call, json, noContent } from '../server'
import { type Account, type BackendSite, accountOf, pageOf, refusal } from './account'

const isText = (value: unknown) => typeof value === 'string'
/**
 * Refuses NaN and infinity, and also numeric text such as '10', since nothing is converted.
 */
const isNumber = (value: unknown) => Number.isFinite(value)
const isFlag = (value: unknown) => typeof value === 'boolean'

/** The fields that a PATCH may change, each with the check of its value. Any other is refused. */
const CHANGEABLE = new Map<string, (value: unknown) => boolean>([
  ['title', isText],
  ['name', isText],
  ['description', isText],
  ['serviceCenterPhone', isText],
  ['ownerclanUserName', isText],
  ['ownerclanPassword', isText],
  ['priceRates', (rates) => Array.isArray(rates) && rates.length === 3 && rates.every(isNumber)],
  ['area2extraFee', isNumber],
  ['shippingTransferEnabled', isFlag],
  ['shippingTransferFee', isNumber],
  ['minMarginRate', isNumber],
  ['phoneNumber', isText],
  ['kakaoNotifyEnabled', isFlag],
  ['detailHeaderHtml', isText],
  ['detailFooterHtml', isText],
  ['credentials', isRecord],
])

/**
 * Searches only the caller's stores, so a store of another account gives the same 404 as an
 * unknown id.
 */
function storeOf(call: Call<Account, unknown>): Store {
  const store = accountOf(call).stores.find(({ storeId }) => storeId === call.params.id)
  if (!store) throw refusal(404, 'STORE_NOT_FOUND', '스토어를 찾을 수 없습니다.')
  return store
}

/**
 * Returns the first account id present, in the order Naver, Toss, 11st. A store without
 * `credentials`, like the seeded web store, gives undefined.
 */
const marketAccount = ({ naver, toss, st11 }: StoreCredentials = {}) =>
  naver?.accountId ?? toss?.merchantId ?? st11?.sellerNo

export function storeRoutes(
  site: BackendSite,
  now: () => number,
  registerPartner?: (userName: string) => void,
) {
  site.on('GET /stores', (call) => json(pageOf(accountOf(call).stores, call.query)))

  site.on('GET /stores/:id', (call) => json(storeOf(call)))

  site.on<Partial<Store>>('PATCH /stores/:id', (call) => {
    const store = storeOf(call)
    // A key missing from the map yields undefined and so counts as wrong, like a bad value. All
    // entries are checked before the first is assigned, so a refused call changes nothing.
    const wrong = Object.entries(call.body).find(([key, value]) => !CHANGEABLE.get(key)?.(value))
    if (wrong !== undefined) throw refusal(400, 'STORE_INVALID', `항목을 확인하세요: ${wrong[0]}`)
    // Merges by marketplace: sending only `toss` keeps a stored `naver`, but a marketplace that is
    // sent replaces its whole entry. The result must follow `call.body` in the assignment, or the
    // partial credentials would overwrite it.
    const credentials = { ...store.credentials, ...call.body.credentials }
    return json(Object.assign(store, call.body, { credentials }))
  })

  site.on('DELETE /stores/:id', (call) => {
    const { stores } = accountOf(call)
    // `storeOf` throws for an unknown id before `splice` runs, so the index is never -1, which
    // would remove the last store.
    stores.splice(stores.indexOf(storeOf(call)), 1)
    return noContent()
  })

  site.on<StoreCreateRequest>('POST /stores', (call) => {
    const { stores } = accountOf(call)
    const { title, marketplaceType, credentials } = call.body
    if (!title || !credentials[marketplaceType] || !marketAccount(credentials)) {
      throw refusal(400, 'STORE_INVALID', '스토어 이름과 마켓 계정을 확인하세요.')
    }
    // Only the app's own stores block an account; a web store with the same one does not.
    const isTaken = stores.some(
      (store) =>
        store.managedBy === 'app' &&
        store.marketplaceType === marketplaceType &&
        marketAccount(store.credentials) === marketAccount(credentials),
    )
    if (isTaken) throw refusal(409, 'DUPLICATE_APP_STORE', '이미 앱에서 운영하는 마켓 계정입니다.')
    const store: Store = {
      storeId: `store-${randomUUID()}`,
      title,
      marketplaceType,
      credentials,
      status: 'active',
      managedBy: 'app',
    }
    stores.push(store)
    return json(store)
  })

  site.on<StoreConvertRequest>('POST /stores/:id/convert', (call) => {
    const store = storeOf(call)
    const { title, credentials } = call.body
    // Conversion takes the account of exactly one marketplace; missing credentials count as none.
    if (!title || Object.keys(credentials ?? {}).length !== 1 || !marketAccount(credentials)) {
      throw refusal(400, 'STORE_INVALID', '스토어 이름과 마켓 계정을 확인하세요.')
    }
    if (store.managedBy === 'app') throw refusal(409, 'ALREADY_APP_MANAGED', '이미 가져온 스토어입니다.')
    // The store keeps its id, under which its web settings are still found below.
    Object.assign(store, {
      title,
      credentials,
      managedBy: 'app',
      convertedAt: now(),
    })
    return json({ store, previous: accountOf(call).webSettings.get(store.storeId) ?? {} })
  })

  site.on('POST /stores/:id/ownerclan/partner', (call) => {
    // A store fresh from `POST /stores` has no supplier login, so this refuses until a PATCH sets
    // one.
    const { ownerclanUserName } = storeOf(call)
    if (!ownerclanUserName) {
      throw refusal(502, 'OWNERCLAN_PARTNER_REJECTED', '오너클랜 계정을 찾을 수 없습니다.')
    }
    registerPartner?.(ownerclanUserName)
    return json({ status: 'registered' })
  })
}
