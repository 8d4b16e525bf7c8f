import { call, event, listOf, text } from './define'
import type { InboxSnapshot } from '../notices/notice-record'

export const notifications = {
  get: call<() => InboxSnapshot>([]),
  refresh: call<() => void>([]),
  read: call<(id: string) => void>([text]),
  readAll: call<() => void>([]),
  done: call<(id: string) => void>([text]),
  retry: call<(ids: string[]) => void>([listOf(text)]),
  dismiss: call<(ids: string[]) => void>([listOf(text)]),
  open: call<(id: string, storeId: string) => void>([text, text]),
  removeProduct: call<(id: string) => void>([text]),
  onUpdated: event<InboxSnapshot>('notifications:updated'),
  onOpen: event('notifications:open'),
}
