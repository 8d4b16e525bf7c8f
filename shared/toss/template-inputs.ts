/*
 * Turns what a seller fills in for a new Toss template into checked, complete values. Deliveries
 * and returns go the same way: the fields are read from an unknown value, the first broken rule
 * throws its message, and defaults fill what was left out. Deliveries take one more step, in which
 * the checked input meets the list of region policies and becomes what the center is sent.
 */
import { isCenterId } from '../account/center-setup'
import { isIntegerBetween, isRecord, recordOf } from '../base/checks'
import { textOf } from '../orders/reading/values'
import { computeClaimFees } from '../products/sale-price'
import type { TossDeliveryTemplateInput, TossReturnTemplateInput, TossTemplateFormOptions } from './templates'

export type TossPolicy = TossTemplateFormOptions['blockedRegionPolicies'][number] & {
  /** Goods are not sent there. */
  includeJeju: boolean
  includeIslandMountain: boolean
}

const NAME = '코벨라 기본'
const TERM = '상품 수령일로부터 7일 이내'
const ISLAND_FEE = 5000

const isBlank = (value: unknown) => textOf(value).trim() === ''
/**
 * The limits stand again in words in `feeRule`, so both have to change together.
 */
const isFee = (value: unknown): value is number => isIntegerBetween(value, 0, 1_000_000)
const feeOf = (value: unknown) => (isFee(value) ? value : undefined)
/**
 * Leaving a fee out is no error, as a default follows; one that is given has to be valid.
 */
const isWrongFee = (value: unknown) => value !== undefined && !isFee(value)
const feeRule = (name: string) => `${name}는 0원 이상 100만원 이하의 정수로 입력하세요.`
const isWrongName = (name: unknown) => name !== undefined && isBlank(name)

/** The first rule that is broken decides. */
const assert = (rules: readonly (readonly [isBroken: boolean, message: string])[]) => {
  // All conditions are worked out before this call, even when an earlier rule is broken, so none
  // of them may throw on odd input.
  const broken = rules.find(([isBroken]) => isBroken)
  if (broken !== undefined) throw new Error(broken[1])
}

/** Throws an error with a message for the seller when something is missing or makes no sense. */
export function tossDeliveryInput(given: unknown): Omit<
  TossDeliveryTemplateInput,
  'blockedRegionPolicyId'
> & {
  /**
   * Passed on unchecked. `tossDeliveryBody` compares it strictly with the known ids, so the text
   * "12" doesn't match the number 12.
   */
  blockedRegionPolicyId?: unknown
} {
  const input = recordOf(given)
  // The defaults here apply to undefined alone; null goes on to the rules as it is.
  const { name, deliveryCompanyId, preparationDays = 3, deliveryFeeType = 'FREE', deliveryFee } = input
  const { jejuDeliveryFee, islandsMountainsDeliveryFee, blockedRegionPolicyId, makeMain } = input
  const isPaid = deliveryFeeType === 'PAID'
  assert([
    [!isRecord(given), '입력값이 올바르지 않습니다.'],
    [isWrongName(name), '양식 이름을 입력하세요.'],
    [!isCenterId(deliveryCompanyId), '택배사를 선택하세요.'],
    [!isIntegerBetween(preparationDays, 1, 7), '출고 준비일은 1~7일 사이의 정수로 입력하세요.'],
    [!isPaid && deliveryFeeType !== 'FREE', '배송비 유형은 무료 또는 유료여야 합니다.'],
    [isPaid && !isFee(deliveryFee), feeRule('유료 배송비')],
    [isWrongFee(jejuDeliveryFee), feeRule('제주 추가 배송비')],
    [isWrongFee(islandsMountainsDeliveryFee), feeRule('도서산간 추가 배송비')],
  ])
  // With free delivery the fee becomes 0, even if another was given. An extra fee of 0 for Jeju or
  // the islands stays 0, since `??` puts the default only where `feeOf` gave undefined.
  return {
    name: textOf(name).trim() || NAME,
    deliveryCompanyId: Number(deliveryCompanyId),
    preparationDays: Number(preparationDays),
    deliveryFeeType: isPaid ? 'PAID' : 'FREE',
    deliveryFee: isPaid ? Number(deliveryFee) : 0,
    blockedRegionPolicyId,
    jejuDeliveryFee: feeOf(jejuDeliveryFee) ?? ISLAND_FEE,
    islandsMountainsDeliveryFee: feeOf(islandsMountainsDeliveryFee) ?? ISLAND_FEE,
    makeMain: makeMain === true,
  }
}

/** The same for a template of returns. */
export function tossReturnInput(given: unknown): TossReturnTemplateInput {
  const { name, returnLocation, applicationTerm, refundFee, exchangeFee, makeMain } = recordOf(given)
  const location = recordOf(returnLocation)
  // Having the key is enough, whatever its value. The address fields are then neither checked nor
  // passed on.
  const isKnown = 'existingId' in location
  const { existingId, zipCode, address, detailAddress } = location
  assert([
    [!isRecord(given), '입력값이 올바르지 않습니다.'],
    [isWrongName(name), '양식 이름을 입력하세요.'],
    [isWrongFee(refundFee), feeRule('반품 배송비')],
    [isWrongFee(exchangeFee), feeRule('교환 배송비')],
    [!isRecord(returnLocation), '반품지 정보가 필요합니다.'],
    [isKnown && !isCenterId(existingId), '기존 반품지 ID가 올바르지 않습니다.'],
    [!isKnown && (isBlank(zipCode) || isBlank(address)), '우편번호와 기본 주소를 입력하세요.'],
    [!isKnown && isBlank(detailAddress), '상세 주소를 입력하세요.'],
  ])
  // Both fees are optional, and these fill in whichever is missing.
  const standard = computeClaimFees(0)
  return {
    name: textOf(name).trim() || NAME,
    returnLocation: isKnown
      ? { existingId: Number(existingId) }
      : {
          zipCode: textOf(zipCode).trim(),
          address: textOf(address).trim(),
          detailAddress: textOf(detailAddress).trim(),
        },
    applicationTerm: textOf(applicationTerm).trim() || TERM,
    refundFee: feeOf(refundFee) ?? standard.returnShippingFee,
    exchangeFee: feeOf(exchangeFee) ?? standard.exchangeShippingFee,
    makeMain: makeMain === true,
  }
}

/** What the center gets for a new template of deliveries. No fee is named for places that the policy leaves out. */
export function tossDeliveryBody(
  input: ReturnType<typeof tossDeliveryInput>,
  policies: readonly TossPolicy[],
) {
  // An id that matches nothing raises no error: the policy of type ALL_AVAILABLE comes next, then
  // the first in the list. Only an empty list leaves none and throws.
  const policy =
    policies.find(({ policyId }) => policyId === input.blockedRegionPolicyId) ??
    policies.find(({ type }) => type === 'ALL_AVAILABLE') ??
    policies[0]
  if (policy === undefined) throw new Error('배송 불가 지역 정책을 확인하지 못했습니다.')
  const jejuDeliveryFee = policy.includeJeju ? undefined : input.jejuDeliveryFee
  const islandsMountainsDeliveryFee = policy.includeIslandMountain
    ? undefined
    : input.islandsMountainsDeliveryFee
  // Region fees count as enabled when at least one is above 0: 5000 and undefined give true, 0 and
  // undefined give false.
  return {
    templateName: input.name,
    isMain: input.makeMain,
    deliveryType: 'NORMAL',
    deliveryFeeType: input.deliveryFeeType,
    deliveryFee: input.deliveryFee,
    deliveryBlockedRegionPolicyId: policy.policyId,
    jejuDeliveryFee,
    islandsMountainsDeliveryFee,
    deliverySpeed: 'NORMAL',
    preparationDays: input.preparationDays,
    deliveryCompanyId: input.deliveryCompanyId,
    isRegionFeeEnabled: [jejuDeliveryFee, islandsMountainsDeliveryFee].some((fee = 0) => fee > 0),
  }
}
