/*
 * Judges which of the seller's templates can serve for new products. Raw rows become a view in
 * which each template lists its own problems, and the choice relies on that same list, so what is
 * shown and what stops a registration agree. The chosen pair is then read once more from the raw
 * rows, because the view leaves out ids that a registration needs.
 */
import { isCenterId } from '../account/center-setup'
import type { TossTemplatesSetting } from '../account/settings-record'
import { isRecord, recordOf } from '../base/checks'
import { textOf } from '../orders/reading/values'
import type { TossRegistrationTemplates } from './registration/payload'
import type { TossDeliveryTemplate, TossReturnTemplate, TossTemplatesView } from './templates'

/** Rows of the center, as they come. */
type Row = Record<string, unknown>

/**
 * The keys of both maps are the ids that the rows refer to.
 */
export interface TossRawTemplates {
  deliveries: readonly Row[]
  returns: readonly Row[]
  /** The addresses of the places to which goods are returned. */
  locations: ReadonlyMap<number, string>
  companies: ReadonlyMap<number, string>
}

/**
 * Anything but a list counts as an empty one, and entries that are no records are dropped.
 */
export const rowsIn = (list: unknown): Row[] => (Array.isArray(list) ? list.filter(isRecord) : [])

const idOf = (value: unknown): number => (isCenterId(value) ? value : 0)
const isFinite = (value: unknown): value is number => Number.isFinite(value)
/**
 * Text isn't converted: "3" gives undefined, while 0 stays 0.
 */
const amountOf = (value: unknown) => (isFinite(value) ? value : undefined)

/**
 * The problems are judged by the raw row, not by the values shown. A company without a known name
 * is no problem as long as the row has its id, and 0 days of preparation pass, being a finite
 * number.
 */
const deliveryOf = (row: Row, companies: ReadonlyMap<number, string>): TossDeliveryTemplate => ({
  id: idOf(row.id),
  name: textOf(row.templateName),
  isMain: row.isMain === true,
  deliveryCompanyName: companies.get(idOf(row.deliveryCompanyId)),
  preparationDays: amountOf(row.preparationDays),
  jejuDeliveryFee: amountOf(row.jejuDeliveryFee),
  islandsMountainsDeliveryFee: amountOf(row.islandsMountainsDeliveryFee),
  problems: [
    ...(row.deliveryCompanyId ? [] : ['택배사 없음']),
    ...(isFinite(row.preparationDays) ? [] : ['출고 준비일 없음']),
    ...(Number.isSafeInteger(row.deliveryBlockedRegionPolicyId) ? [] : ['배송 불가 지역 설정 없음']),
  ],
})

function returnOf(row: Row, locations: ReadonlyMap<number, string>): TossReturnTemplate {
  // Unlike the name of a delivery company, the address has to be found: an id that the map lacks
  // becomes a problem below.
  const locationAddress = locations.get(idOf(row.groupDeliveryLocationId))
  const terms = textOf(row.exchangeReturnTermDescription)
  return {
    id: idOf(row.id),
    name: textOf(row.templateName),
    isMain: row.isMain === true,
    locationAddress,
    exchangeReturnTermDescription: terms,
    problems: [
      ...(locationAddress === undefined ? ['반품지 주소 없음'] : []),
      ...(terms.trim() === '' ? ['반품/교환 안내 문구 없음'] : []),
    ],
  }
}

export const tossTemplatesView = (
  { deliveries, returns, locations, companies }: TossRawTemplates,
  selection: TossTemplatesSetting = {},
): TossTemplatesView => ({
  delivery: deliveries.map((row) => deliveryOf(row, companies)),
  returns: returns.map((row) => returnOf(row, locations)),
  selection,
})

export const NO_TOSS_TEMPLATES = '이 PC에 저장된 토스 배송·반품 양식이 없습니다.'

/** What the chosen templates say of new products, or why they can't be used. No other template takes their place. */
export function chosenTossTemplates(
  raw: TossRawTemplates,
  { deliveryTemplateId, exchangeRefundTemplateId }: TossTemplatesSetting = {},
): TossRegistrationTemplates | string {
  // One id alone isn't enough, as a registration takes its values from both templates.
  if (deliveryTemplateId === undefined || exchangeRefundTemplateId === undefined) return NO_TOSS_TEMPLATES
  const { delivery, returns } = tossTemplatesView(raw)
  const reason =
    reasonAgainst('토스 배송비 양식', delivery, deliveryTemplateId) ??
    reasonAgainst('토스 교환반품 양식', returns, exchangeRefundTemplateId)
  // A string as the result tells the caller why nothing can be registered. Trouble with the
  // delivery template is named first.
  if (reason !== undefined) return reason
  // Past the check the chosen templates have no problems, so the conversions below meet a finite
  // number of days and a whole number as the policy id.
  const chosen = recordOf(raw.deliveries.find(({ id }) => id === deliveryTemplateId))
  const back = recordOf(raw.returns.find(({ id }) => id === exchangeRefundTemplateId))
  return {
    delivery: {
      preparationDays: Number(chosen.preparationDays),
      deliveryCompanyId: Number(chosen.deliveryCompanyId),
      deliveryBlockedRegionPolicyId: Number(chosen.deliveryBlockedRegionPolicyId),
      jejuDeliveryFee: amountOf(chosen.jejuDeliveryFee),
      islandsMountainsDeliveryFee: amountOf(chosen.islandsMountainsDeliveryFee),
    },
    returnPolicy: {
      exchangeRefundLocationId: Number(back.groupDeliveryLocationId),
      applicationTermDescription: textOf(back.exchangeReturnTermDescription),
    },
  }
}

/**
 * Returns undefined when the template can be used. Otherwise it tells apart, in this order, an
 * empty list, an id that isn't found and the template's own problems, which are joined as in "택배사
 * 없음, 출고 준비일 없음".
 */
function reasonAgainst(
  kind: string,
  templates: readonly (TossDeliveryTemplate | TossReturnTemplate)[],
  chosen: number,
): string | undefined {
  if (templates.length === 0) return `${kind}이 없습니다. 스토어 설정에서 양식을 확인하세요.`
  const template = templates.find(({ id }) => id === chosen)
  if (template === undefined) return `선택한 ${kind}(#${chosen})을 센터에서 찾지 못했습니다.`
  const { name, problems } = template
  return problems.length > 0 ? `${kind} "${name}": ${problems.join(', ')}` : undefined
}

/** Throws when an id is given that can't be one. */
export function checkTossSelection(selection: unknown) {
  // An id left out passes, so half a choice is accepted here; `chosenTossTemplates` answers it
  // with NO_TOSS_TEMPLATES.
  const { deliveryTemplateId, exchangeRefundTemplateId } = recordOf(selection)
  if (deliveryTemplateId !== undefined && !isCenterId(deliveryTemplateId)) {
    throw new Error('유효한 배송비 양식을 고르세요.')
  }
  if (exchangeRefundTemplateId !== undefined && !isCenterId(exchangeRefundTemplateId)) {
    throw new Error('유효한 교환반품 양식을 고르세요.')
  }
}
