import { isRecord, recordOf, textFrom } from '../base/checks'
import { classifyProductCode } from '../ownerclan/product-code'
import {
  NAVER_CERT_REQUIRED_CATEGORY_IDS,
  NAVER_UNVERIFIED_CATEGORY_IDS,
} from './prepare/naver-category-policy'
import { stringArray } from './prepare/types'
import type { CertificateInfo, PreparedProduct } from './prepared-product'
import { exceedsStorageBounds, isStorable, storable } from './keeping/storage-bounds'

type Conversion = { ok: true; product: PreparedProduct } | { ok: false; reason: string }

const TOO_LARGE = '상품 정보가 저장 가능한 크기를 초과합니다.'
const USUAL_DELIVERY_FEE = 3500
const MOST_OPTIONS = 500

/** Makes a product of the pool out of an item of the supplier. It still has to be prepared. */
export function convertOwnerclanProduct(value: unknown): Conversion {
  const item = recordOf(value)
  const metadata = recordOf(item.metadata)
  const certificates = (
    Array.isArray(metadata.certificateInformation) ? metadata.certificateInformation : []
  ).filter(isRecord)
  const refusal = refusalOf(item) ?? categoryRefusal(metadata, certificates.some(isFilled))
  if (refusal !== undefined) return { ok: false, reason: refusal }

  const category = (market: string) => ({
    id: trimmed(metadata[`${market}CategoryCode`]),
    fullName: given(metadata[`${market}CategoryFullName`]),
  })
  const codes = certificates.flatMap(({ certificateCode: code }) =>
    typeof code === 'string' && code !== '' ? [code] : [],
  )
  const fee = Number(item.shippingFee ?? 0)
  const record = storable({
    productId: item.key,
    title: item.name,
    price: item.price,
    origin: textFrom(item.origin),
    description: item.content,
    modelName: textFrom(item.model),
    manufacturer: textFrom(item.production) ?? '오너클랜',
    certificationInfo: codes.length > 0 ? codes.join(',') : undefined,
    certificateInformation: certificates.map(certificateOf),
    tags: stringArray(item.searchKeywords),
    options: Array.isArray(item.options) ? item.options.map(optionOf) : [],
    deliveryType: item.shippingType === 'uponArrival' ? 'DIRECT' : 'DELIVERY',
    deliveryFee: fee === 0 ? USUAL_DELIVERY_FEE : fee,
    boxQuantity: item.boxQuantity === null ? undefined : item.boxQuantity,
    images: item.images,
    naver: { category: { ...category('smartstore'), name: textFrom(recordOf(item.category).name) } },
    coupang: { category: category('coupang') },
    auction: { category: category('auction') },
    gmarket: { category: category('gmarket') },
    st11: { category: category('st11') },
    interpark: { category: category('interpark') },
    status: 'incomplete',
    createdAt: 0,
    updatedAt: 0,
  })
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- made above; what options are is the supplier's schema
  const product = record as PreparedProduct
  return isStorable(product) ? { ok: true, product } : { ok: false, reason: TOO_LARGE }
}

type Fields = Readonly<Record<string, unknown>>

/** Why the item cannot be sold, or is no item at all. */
function refusalOf(item: Fields): string | undefined {
  const { key, name, price, images, content, options, status } = item
  if (typeof key !== 'string' || typeof name !== 'string' || typeof price !== 'number') {
    return '오너클랜 상품 정보가 올바르지 않습니다.'
  }
  const complete =
    classifyProductCode(key) === 'ownerclan' &&
    isWritten(name) &&
    Number.isFinite(price) &&
    price > 0 &&
    Array.isArray(images) &&
    images.length > 0 &&
    images.every(isWritten) &&
    isWritten(content)
  if (!complete) return '상품의 필수 정보(상품명·가격·이미지·설명)가 없습니다.'
  if (exceedsStorageBounds({ title: name, description: content, images })) return TOO_LARGE
  if (Array.isArray(options) && options.length > MOST_OPTIONS) return TOO_LARGE
  if (status !== 'available') {
    return `판매할 수 없는 오너클랜 상품입니다. (상태: ${textFrom(status) ?? '없음'})`
  }
  if (item.openmarketSellable === false) return '오픈마켓 판매 불가 상품입니다.'
  // Every product is registered as one that minors may buy.
  if (item.adultOnly === true) return '성인 전용 상품은 등록할 수 없습니다.'
  return undefined
}

function categoryRefusal(metadata: Fields, certified: boolean): string | undefined {
  const id = trimmed(metadata.smartstoreCategoryCode)
  if (id === undefined) return '스마트스토어 카테고리가 없는 상품입니다.'
  if (NAVER_UNVERIFIED_CATEGORY_IDS.has(id)) return '미검증 카테고리 상품입니다.'
  if (!certified && NAVER_CERT_REQUIRED_CATEGORY_IDS.has(id)) {
    return '인증 필요 카테고리의 인증정보가 없습니다.'
  }
  return undefined
}

const isWritten = (value: unknown) => typeof value === 'string' && value.trim() !== ''

const trimmed = (value: unknown) => textFrom(value)?.trim() || undefined

/** The supplier writes 0 or an empty text for what it does not know. */
const given = (value: unknown) => (value ? textFrom(value) : undefined)

/** The supplier may list a certificate of which it knows nothing. */
const isFilled = (certificate: Fields) => Object.values(certificateOf(certificate)).some(isWritten)

const certificateOf = (certificate: Fields): CertificateInfo => ({
  certificateType: given(certificate.certificateType),
  certificateIssuer: given(certificate.certificateIssuer),
  certificateCode: given(certificate.certificateCode),
  companyName: given(certificate.companyName),
  certifiedDate: given(certificate.certifiedDate),
})

/** The supplier's options as they are, but with texts for values. */
function optionOf(option: unknown): Fields {
  const fields = recordOf(option)
  const { optionAttributes } = fields
  if (!Array.isArray(optionAttributes)) return fields
  return {
    ...fields,
    optionAttributes: optionAttributes.map((attribute) => {
      const named = recordOf(attribute)
      const value = named.value ?? ''
      return { ...named, value: typeof value === 'string' ? value : JSON.stringify(value) }
    }),
  }
}
