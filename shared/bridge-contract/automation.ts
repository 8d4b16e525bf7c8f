import { call, event } from './define'

export const automation = {
  status: call<() => unknown>([]),
  claim: call<() => unknown>([]),
  onChanged: event<unknown>('automation:changed'),
}
