import { isRecord } from '../base/checks'
import { isMarketplace } from '../market/marketplace'
import type { Store, StoreCreateRequest, StoreCredentials, StoreSettingsView } from './store-record'
import { marketOf, naverAccountIdOf } from './stores'

/*
 * The fields of a store that may reach the page, and those that may be sent to the backend. Both are lists of what is
 * allowed, so that a new field is not passed on by accident.
 */

/** The backend writes `null` into an empty field, which is missing everywhere else. */
export function withoutNulls<Answer>(answer: Answer): Answer {
  if (!isRecord(answer)) return answer
  const fields = Object.entries(answer).filter(([, value]) => value !== null)
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- every field that is needed is still there
  return Object.fromEntries(fields.map(([key, value]) => [key, withoutNulls(value)])) as Answer
}

export function settingsView(store: Store): StoreSettingsView {
  const marketplaceType = marketOf(store)
  return {
    storeId: store.storeId,
    title: store.title,
    marketplaceType,
    hasOwnerclanPassword: Boolean(store.ownerclanPassword),
    managedBy: store.managedBy,
    convertedAt: store.convertedAt,
    name: store.name,
    description: store.description,
    serviceCenterPhone: store.serviceCenterPhone,
    credentials: ownCredentials(marketplaceType, {
      ...store.credentials,
      naver: { accountId: naverAccountIdOf(store) },
    }),
    ownerclanUserName: store.ownerclanUserName,
    priceRates: store.priceRates,
    area2extraFee: store.area2extraFee,
    shippingTransferEnabled: store.shippingTransferEnabled,
    shippingTransferFee: store.shippingTransferFee,
    autoOrderEnabled: store.autoOrderEnabled,
    minMarginRate: store.minMarginRate,
    kakaoNotifyEnabled: store.kakaoNotifyEnabled,
    phoneNumber: store.phoneNumber,
    detailHeaderHtml: store.detailHeaderHtml,
    detailFooterHtml: store.detailFooterHtml,
  }
}

const CHANGEABLE = [
  'title',
  'name',
  'description',
  'serviceCenterPhone',
  'ownerclanUserName',
  'ownerclanPassword',
  'priceRates',
  'area2extraFee',
  'shippingTransferEnabled',
  'shippingTransferFee',
  'minMarginRate',
  'phoneNumber',
  'kakaoNotifyEnabled',
  'detailHeaderHtml',
  'detailFooterHtml',
] as const satisfies readonly (keyof Store)[]

/** Keeps empty values, because they clear a field. */
export function settingsPatch(patch: Record<string, unknown>): Record<string, unknown> {
  const body = Object.fromEntries(
    CHANGEABLE.filter((key) => Object.hasOwn(patch, key)).map((key) => [key, patch[key]]),
  )
  const naver: unknown = Object(patch.credentials).naver
  if (!naver) return body
  const { accountId } = Object(naver)
  return { ...body, credentials: { naver: accountId === undefined ? {} : { accountId } } }
}

export function creationBody({
  title,
  marketplaceType,
  credentials,
}: StoreCreateRequest): StoreCreateRequest {
  if (!isMarketplace(marketplaceType)) {
    throw new Error('스마트스토어·토스쇼핑·11번가 스토어만 생성할 수 있습니다.')
  }
  return { title, marketplaceType, credentials: ownCredentials(marketplaceType, credentials) }
}

function ownCredentials(
  marketplaceType: StoreCreateRequest['marketplaceType'],
  { naver, toss, st11 }: StoreCredentials = {},
): StoreCredentials {
  if (marketplaceType === 'toss') {
    return { toss: { merchantId: toss?.merchantId, merchantName: toss?.merchantName } }
  }
  if (marketplaceType === 'st11') {
    return { st11: { sellerNo: st11?.sellerNo, memberId: st11?.memberId, nickname: st11?.nickname } }
  }
  return { naver: { accountId: naver?.accountId } }
}
