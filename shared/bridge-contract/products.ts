import { call, event, planned, text } from './define'

export const productRegistration = {
  get: call<(storeId: string) => unknown>([text]),
  onUpdated: event<unknown>('productRegistration:updated'),
}

export const productRotate = {
  get: planned(call<(storeId: string) => unknown>([text])),
}

export const productDeletion = {
  get: call<(storeId: string) => unknown>([text]),
  onUpdated: event<unknown>('productDeletion:updated'),
}
