import { call, event } from './define'
import type { LoginAlertsSnapshot } from '../market/login-alerts'

export const login = {
  stop: call<() => void>([]),
}

export const loginAlerts = {
  get: call<() => LoginAlertsSnapshot>([], { channel: 'login:alerts' }),
  onUpdated: event<LoginAlertsSnapshot>('login:alerts-updated'),
}
