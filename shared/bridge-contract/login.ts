import { call, event } from './define'

export const login = {
  stop: call<() => void>([]),
}

export const loginAlerts = {
  get: call<() => unknown>([], 'login:alerts'),
  onUpdated: event<unknown>('login:alerts-updated'),
}
