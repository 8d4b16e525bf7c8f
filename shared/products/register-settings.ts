import type { FailureClass } from '../base/failure-class'

type RegisterSettings = { serviceCenterPhone?: string }

export const SERVICE_CENTER_PHONE_MISSING =
  'A/S 전화번호가 비어 있어 상품을 등록할 수 없습니다. 상품관리 > 상품 등록 설정에서 입력하세요.'

/** A setting is missing that every product needs, so none of them has to be tried. */
export class StoreSettingMissingError extends Error {
  override readonly name = 'StoreSettingMissingError'
  readonly cls: FailureClass = 'business'
}

/** Returns the missing settings without which a store's products cannot be registered, as the screens name them. */
export const missingRegisterSettings = ({ serviceCenterPhone }: RegisterSettings): string[] =>
  serviceCenterPhone?.trim() ? [] : ['A/S 전화번호']

/** Every registration and every preview calls this before it reads any product. */
export function requireServiceCenterPhone(store: RegisterSettings) {
  if (missingRegisterSettings(store).length > 0) {
    throw new StoreSettingMissingError(SERVICE_CENTER_PHONE_MISSING)
  }
}
