import { call, event } from './define'
import type { AutomationLeaseSnapshot } from '../market/automation-lease'

export const automation = {
  status: call<() => AutomationLeaseSnapshot>([]),
  claim: call<() => AutomationLeaseSnapshot>([]),
  onChanged: event<AutomationLeaseSnapshot>('automation:changed'),
}
