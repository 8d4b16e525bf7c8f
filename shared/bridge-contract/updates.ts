import { call, event } from './define'

export const updates = {
  get: call<() => unknown>([]),
  check: call<() => unknown>([]),
  restart: call<() => void>([]),
  onUpdated: event<unknown>('updates:updated'),
}
