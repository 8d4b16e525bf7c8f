import { call, event } from './define'
import type { UpdateState } from '../notices/update-state'

export const updates = {
  get: call<() => UpdateState>([]),
  check: call<() => UpdateState>([]),
  restart: call<() => void>([]),
  onUpdated: event<UpdateState>('updates:updated'),
}
