import { call, event, listOf, text } from './define'

export const notifications = {
  get: call<() => unknown>([]),
  refresh: call<() => void>([]),
  read: call<(id: string) => void>([text]),
  readAll: call<() => void>([]),
  done: call<(id: string) => void>([text]),
  retry: call<(ids: string[]) => void>([listOf(text)]),
  dismiss: call<(ids: string[]) => void>([listOf(text)]),
  open: call<(id: string, storeId: string) => void>([text, text]),
  removeProduct: call<(id: string) => void>([text]),
  onUpdated: event<unknown>('notifications:updated'),
  onOpen: event('notifications:open'),
}
