import { call, event, text } from './define'

export const productRegistration = {
  get: call<(storeId: string) => unknown>([text]),
  onUpdated: event<unknown>('productRegistration:updated'),
}

export const productRotate = {
  get: call<(storeId: string) => unknown>([text]),
}

export const productDeletion = {
  get: call<(storeId: string) => unknown>([text]),
  onUpdated: event<unknown>('productDeletion:updated'),
}
