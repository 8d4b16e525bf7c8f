import { call, event, text } from './define'
import type { DeletionProgress } from '../products/keeping/deletion-record'
import type { RegistrationProgress } from '../products/registration-record'
import type { RotationState } from '../products/keeping/rotation-record'

export const productRegistration = {
  get: call<(storeId: string) => RegistrationProgress | undefined>([text]),
  onUpdated: event<RegistrationProgress>('productRegistration:updated'),
}

export const productRotate = {
  get: call<(storeId: string) => RotationState>([text]),
}

export const productDeletion = {
  get: call<(storeId: string) => DeletionProgress | undefined>([text]),
  onUpdated: event<DeletionProgress>('productDeletion:updated'),
}
