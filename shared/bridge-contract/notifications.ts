import { call, event, listOf, planned, text } from './define'
import type { InboxSnapshot } from '../notices/notice-record'

export const notifications = {
  get: call<() => InboxSnapshot>([]),
  refresh: call<() => void>([]),
  read: call<(id: string) => void>([text]),
  readAll: call<() => void>([]),
  done: planned(call<(id: string) => void>([text])),
  retry: planned(call<(ids: string[]) => void>([listOf(text)])),
  dismiss: planned(call<(ids: string[]) => void>([listOf(text)])),
  open: planned(call<(id: string, storeId: string) => void>([text, text])),
  removeProduct: planned(call<(id: string) => void>([text])),
  onUpdated: event<InboxSnapshot>('notifications:updated'),
  onOpen: event('notifications:open'),
}
