import { recordOf } from '../../base/checks'
import type { ClaimAddressSelection } from '../../smartstore/address-rules'
import { firstText, recordsIn } from '../../smartstore/center-values'
import { bodyOf, type Fields, type SaveBody, stockForm } from '../center/center-form'
import type { ProductEnrichment } from './enrichment'

/* Writes an enrichment into the form of a registered product. */

/** Parts that the center has refused, and that are left as they are. */
export type EnrichmentPart = 'tags' | 'attributes' | 'name' | 'detail' | 'addresses'
export type EnrichmentDrop = ReadonlySet<EnrichmentPart>

interface EnrichmentOptions {
  drop?: EnrichmentDrop
  /** The detail page as the center's editor has converted it. */
  document?: unknown
  addresses?: ClaimAddressSelection
}

/** `attributes` are those of the product's category, as the center lists them. */
export function applyEnrichment(
  form: unknown,
  originProductNo: string,
  enrichment: ProductEnrichment,
  attributes: readonly Fields[],
  { drop = new Set(), document, addresses }: EnrichmentOptions = {},
): SaveBody {
  const copy = stockForm(form)
  const { product } = copy
  const detail = partOf(product, 'detailAttribute')
  const { pageTitle, metaDescription, sellerTags } = enrichment
  detail.seoInfo = {
    pageTitle,
    metaDescription,
    sellerTags: drop.has('tags') ? recordOf(detail.seoInfo).sellerTags : sellerTags,
  }
  if (!drop.has('attributes')) {
    detail.productAttributes = chosenAttributes(Number(originProductNo), enrichment.attributes, attributes)
  }

  const delivery = partOf(product, 'deliveryInfo')
  partOf(delivery, 'deliveryFee').deliveryFeeByArea = {
    deliveryAreaType: 'AREA_2',
    area2extraFee: enrichment.area2extraFee,
  }
  if (addresses !== undefined && !drop.has('addresses')) {
    const claim = partOf(delivery, 'claimDeliveryInfo')
    choose(claim, 'shippingAddress', addresses.shippingAddressId, addresses.shippingAddress)
    choose(claim, 'returnAddress', addresses.returnAddressId, addresses.returnAddress)
  }

  if (document !== undefined && !drop.has('detail')) {
    Object.assign(partOf(product, 'detailContent'), {
      editorType: 'SEONE',
      // The editor expects its document as a text inside a text.
      productDetailInfoContent: JSON.stringify({ json: JSON.stringify(document) }),
    })
  }
  // Without any word the product keeps the name it has.
  if (enrichment.channelProductName !== '' && !drop.has('name')) {
    const channels = partOf(copy, 'singleChannelProductMap')
    Object.assign(partOf(channels, 'STOREFARM'), {
      selfProductNameUsable: true,
      channelProductName: enrichment.channelProductName,
    })
  }
  return bodyOf(copy)
}

/** Returns the record in this field, which is made if there is none. */
function partOf(record: Fields, name: string): Fields {
  const part = recordOf(record[name])
  record[name] = part
  return part
}

/** The center shows the address that is given here. Without one it looks it up by its number. */
function choose(claim: Fields, field: 'shippingAddress' | 'returnAddress', id?: number, address?: object) {
  if (id === undefined) return
  claim[`${field}Id`] = id
  if (address !== undefined) claim[field] = address
  else if (recordOf(claim[field]).id !== id) delete claim[field]
}

function chosenAttributes(
  targetNo: number,
  wanted: ProductEnrichment['attributes'],
  attributes: readonly Fields[],
): Fields[] {
  const taken = new Map<string, Fields>()
  const full = new Set<number>()
  for (const { attributeSeq, attributeValueSeq } of wanted) {
    const attribute = attributes.find(({ id }) => id === attributeSeq)
    const value = recordsIn(attribute?.attributeValues).find(
      (one) =>
        one.attributeSeq === attributeSeq &&
        one.attributeValueSeq === attributeValueSeq &&
        one.valid !== false &&
        one.deleted !== true,
    )
    const key = `${attributeSeq}/${attributeValueSeq}`
    if (value === undefined || taken.has(key) || full.has(attributeSeq)) continue
    if (attribute?.attributeClassificationType === 'SINGLE_SELECT') full.add(attributeSeq)
    taken.set(key, {
      attributeValue: value,
      exposureOrder: taken.size + 1,
      id: { targetNo, attributeValueId: { attributeSeq, attributeValueSeq } },
    })
  }
  return [...taken.values()]
}

/** Returns the detail page if it is still plain HTML, which the center's editor can convert once. */
export function convertibleDetailHtml(form: unknown): string | undefined {
  const detail = recordOf(recordOf(recordOf(form).product).detailContent)
  const { editorType, editorTypeForEditor, productDetailInfoContent: html } = detail
  const editor = editorType === 'SE2' && editorTypeForEditor ? editorTypeForEditor : editorType
  return editor === 'NONE' && typeof html === 'string' && html.trim() !== '' ? html : undefined
}

/** The first that is part of the field's name decides. */
const partsByField: readonly [field: string, part: EnrichmentPart][] = [
  ['seoInfo.sellerTags', 'tags'],
  ['productAttributes', 'attributes'],
  ['channelProductName', 'name'],
  ['detailContent', 'detail'],
  ['claimDeliveryInfo', 'addresses'],
  ['shippingAddress', 'addresses'],
  ['returnAddress', 'addresses'],
]

export const partOfField = (field: unknown): EnrichmentPart | undefined =>
  partsByField.find(([name]) => typeof field === 'string' && field.includes(name))?.[1]

type EnrichmentRetryPlan = { retry: true; drop: EnrichmentDrop } | { retry: false; reason: string }

/**
 * After a refusal: which parts to leave out as well. Each is dropped once, so a refusal that names one again ends it, as
 * does one for anything else.
 */
export function enrichmentRetryPlan(invalidInputs: unknown, tried: EnrichmentDrop): EnrichmentRetryPlan {
  const inputs = recordsIn(invalidInputs)
  const dropped = inputs.flatMap(({ name }) => partOfField(name) ?? []).filter((part) => !tried.has(part))
  if (inputs.length > 0 && dropped.length === inputs.length) {
    return { retry: true, drop: new Set([...tried, ...dropped]) }
  }
  const reasons = inputs.flatMap(({ message, name, type }) => firstText(message, name, type) ?? [])
  return { retry: false, reason: reasons.join(', ') || '상품 보강 요청을 처리할 수 없습니다' }
}
