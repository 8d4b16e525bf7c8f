import { recordOf } from '../../base/checks'
import type { PlannedPrice, PriceTarget, SupplierOption } from '../../products/center/center-price'
import { JOINT } from '../../products/center/center-option'
import { optionExtraRange, withinExtraRange } from '../../products/sale-price'
import { sellerCode, withoutPrefix } from '../../products/seller-code'
import { moneyOf } from '../values'
import {
  attributeSignature,
  type Fields,
  isListed,
  itemsOf,
  notEditable,
  numberOf,
  ProductDraft,
  signatureOf,
  type St11ProductDetail,
  valuesOf,
} from './detail'
import { discountOff } from './discount'

export type St11PricePlan =
  | { ok: true; body: St11ProductDetail; changed: boolean; options: PlannedPrice[] }
  | { ok: false; reason: string; options: PlannedPrice[] }

/** What the customer pays for delivery; undefined when the product does not tell. */
function extractSt11DeliveryFee({ delivery }: St11ProductDetail): number | undefined {
  const { chargeTypeCode, charge } = recordOf(recordOf(delivery).charge)
  return chargeTypeCode === '01' ? 0 : moneyOf(charge)
}

/** What the customer pays for the product, without the extra price of an option. */
function currentSt11CustomerPrice({ sellPrice, sellerDiscount }: St11ProductDetail): number {
  const listPrice = numberOf(sellPrice)
  return listPrice - discountOff(listPrice, sellerDiscount)
}

/**
 * Plans new prices for customers. 11번가 stores a list price, a discount and what each option costs more. The list price
 * stays where it can, and the discount makes up the difference.
 */
export function planSt11PriceChange(
  detail: St11ProductDetail,
  targets: readonly PriceTarget[],
  ocOptions: readonly SupplierOption[] = [],
): St11PricePlan {
  const refusal = refusalOf(detail, targets)
  if (refusal !== undefined) return refused(refusal)
  return itemsOf(detail).length > 0 ? planOptions(detail, targets, ocOptions) : planSingle(detail, targets)
}

const refused = (reason: string, options: PlannedPrice[] = []): St11PricePlan => ({
  ok: false,
  reason,
  options,
})

function refusalOf({ selling }: St11ProductDetail, targets: readonly PriceTarget[]): string | undefined {
  if (targets.length === 0) return '변경할 가격이 지정되지 않았습니다'
  for (const { price } of targets) {
    if (!Number.isFinite(price)) return '유효한 가격 숫자가 아닙니다'
    if (price < 0 || price % 10 !== 0) return '가격은 0원 이상의 10원 단위여야 합니다'
  }
  const { statusCode } = recordOf(selling)
  return statusCode && !isListed(statusCode) ? notEditable(statusCode) : undefined
}

function planSingle(detail: St11ProductDetail, targets: readonly PriceTarget[]): St11PricePlan {
  if (targets.some(({ optionCode }) => optionCode)) {
    return refused('단품 상품에 옵션 코드가 지정되었습니다')
  }
  const from = currentSt11CustomerPrice(detail)
  const to = targets[0]?.price ?? from
  const draft = new ProductDraft(detail)
  setCustomerPrice(draft, to)
  const name = typeof detail.productName === 'string' ? detail.productName : ''
  const options = [{ from, to, ...(name && { name }), ...deliveryOf(detail) }]
  return { ok: true, body: draft.body, changed: draft.changed, options }
}

/** Returns the new list price. */
function setCustomerPrice(draft: ProductDraft, price: number): number {
  const listPrice = Math.max(price, numberOf(draft.body.sellPrice))
  draft.setPrice(listPrice, price)
  return listPrice
}

function deliveryOf(detail: St11ProductDetail) {
  const deliveryFee = extractSt11DeliveryFee(detail)
  return deliveryFee !== undefined && { deliveryFee }
}

function planOptions(
  detail: St11ProductDetail,
  targets: readonly PriceTarget[],
  ocOptions: readonly SupplierOption[],
): St11PricePlan {
  const draft = new ProductDraft(detail)
  const before = currentSt11CustomerPrice(detail)
  const base = targets.find(({ optionCode }) => !optionCode)?.price ?? before
  const listPrice = setCustomerPrice(draft, base)
  const { low, high } = optionExtraRange(listPrice)
  const delivery = deliveryOf(detail)
  const options: PlannedPrice[] = []
  const open = new Set(targets.filter(({ optionCode }) => optionCode))
  for (const item of itemsOf(draft.body)) {
    const optionCode = codeOf(item, ocOptions)
    const wanted = targets.find((target) => isMeant(target, item, { optionCode, ocOptions }))
    if (wanted) open.delete(wanted)
    const present = numberOf(item.price)
    // Nobody buys a sold-out option, so its price is no reason to refuse the others theirs.
    const kept = numberOf(item.quantity) > 0 ? present : withinExtraRange(present, listPrice)
    const extra = wanted ? wanted.price - base : kept
    const name = valuesOf(item).join(JOINT)
    options.push({
      ...(optionCode && { optionCode }),
      ...(name && { name }),
      from: before + present,
      to: base + extra,
      ...delivery,
    })
    if (extra < low || extra > high) {
      const range = `허용 범위(${low}원 ~ ${high}원)를 벗어납니다`
      return refused(`옵션 '${name || optionCode}'의 추가금(${extra}원)이 11번가 ${range}`, options)
    }
    draft.set(item, 'price', extra)
  }
  if (open.size > 0) {
    const codes = [...open].map(({ optionCode }) => optionCode).join(', ')
    return refused(`센터에서 찾지 못한 옵션 코드가 있습니다: ${codes}`, options)
  }
  return { ok: true, body: draft.body, changed: draft.changed, options }
}

/** The supplier's code of the option that an item sells. */
function codeOf(item: Fields, ocOptions: readonly SupplierOption[]): string | undefined {
  const own = typeof item.sellerStockCode === 'string' ? withoutPrefix(item.sellerStockCode) : ''
  if (own) return own
  const signature = signatureOf(valuesOf(item))
  return ocOptions.find(({ attributes }) => isSame(attributes, signature))?.key
}

const isSame = (attributes: SupplierOption['attributes'], signature: string): boolean =>
  signature !== '' && attributeSignature(attributes) === signature

function isMeant(
  { optionCode: wanted }: PriceTarget,
  item: Fields,
  { optionCode, ocOptions }: { optionCode: string | undefined; ocOptions: readonly SupplierOption[] },
): boolean {
  if (!wanted) return false
  if (wanted === optionCode || sellerCode(wanted) === item.sellerStockCode) return true
  const named = ocOptions.find(({ key }) => key === wanted)
  return named !== undefined && isSame(named.attributes, signatureOf(valuesOf(item)))
}
