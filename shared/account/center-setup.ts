import { isIntegerBetween, isRecord } from '../base/checks'
import { readPerStore } from '../stores/per-store'
import type {
  NaverAddressesSetting,
  PerStore,
  St11DeliverySetting,
  TossTemplatesSetting,
} from './settings-record'

/*
 * What the seller chose from a center's lists for the products that we register there. Invalid choices are left out,
 * and the screens ask for new ones.
 */

export function normalizeTossTemplatesSetting(value: unknown): TossTemplatesSetting | undefined {
  if (!isRecord(value)) return undefined
  const { deliveryTemplateId, exchangeRefundTemplateId } = value
  return some({
    ...(isCenterId(deliveryTemplateId) && { deliveryTemplateId }),
    ...(isCenterId(exchangeRefundTemplateId) && { exchangeRefundTemplateId }),
  })
}

export function normalizeNaverAddressesSetting(value: unknown): NaverAddressesSetting | undefined {
  if (!isRecord(value)) return undefined
  const { releaseAddressId, returnAddressId } = value
  return some({
    ...(isCenterId(releaseAddressId) && { releaseAddressId }),
    ...(isCenterId(returnAddressId) && { returnAddressId }),
  })
}

function normalizeSt11DeliverySetting(value: unknown): St11DeliverySetting | undefined {
  if (!isRecord(value)) return undefined
  const { sendAddressSeq, returnAddressSeq, sendCloseTemplateNo, returnFee, exchangeFee } = value
  const valid =
    isCenterId(sendAddressSeq) &&
    isCenterId(returnAddressSeq) &&
    isCenterId(sendCloseTemplateNo) &&
    isFee(returnFee) &&
    isFee(exchangeFee)
  return valid ? { sendAddressSeq, returnAddressSeq, sendCloseTemplateNo, returnFee, exchangeFee } : undefined
}

export const normalizeTossTemplates = (value: unknown): PerStore<TossTemplatesSetting> =>
  readPerStore(value, normalizeTossTemplatesSetting)

export const normalizeNaverAddresses = (value: unknown): PerStore<NaverAddressesSetting> =>
  readPerStore(value, normalizeNaverAddressesSetting)

export const normalizeSt11Delivery = (value: unknown): PerStore<St11DeliverySetting> =>
  readPerStore(value, normalizeSt11DeliverySetting)

/** Numbers that centers give to what is set up there. */
export const isCenterId = (value: unknown): value is number =>
  isIntegerBetween(value, 1, Number.MAX_SAFE_INTEGER)

const isFee = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0

const some = <Setting extends object>(setting: Setting): Setting | undefined =>
  Object.keys(setting).length > 0 ? setting : undefined
