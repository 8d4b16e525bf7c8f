import { entryOf } from '../../../shared/stores/per-store'
import type { SettingsStore } from '../../account/settings'
import { messageOf } from '../../base/errors'
import type { LoginContinue } from '../../market/login/login-continue'
import type { OrderAutomation, Services } from '../services'
import { logRecurring } from './owner-work'

interface AfterCollectionDeps {
  automationOwner: () => boolean
  services: Services
  loginContinue: Pick<LoginContinue, 'check'>
}

/** What follows each collection of orders. The logins are looked at beside the automations, which may take long. */
export const afterCollection = (deps: AfterCollectionDeps) => () => {
  void runAutomations(deps)
  deps.loginContinue.check('collector').catch(() => {})
}

/** First what must not be bought, then what must, then what has been sent. Each guards itself against a second run. */
async function runAutomations({ automationOwner, services }: AfterCollectionDeps) {
  if (!automationOwner()) return
  await attempt(services.autoCancel, 'auto-cancel', 'AUTO_CANCEL_FAILED', '자동 취소 실행 실패')
  await attempt(services.autoOrder, 'auto-order', 'AUTO_ORDER_FAILED', '자동 발주 실행 실패')
  await attempt(services.autoInvoice, 'auto-invoice', 'AUTO_INVOICE_FAILED', '자동 송장 실행 실패')
}

async function attempt(
  automation: OrderAutomation | undefined,
  operation: string,
  code: string,
  failure: string,
) {
  try {
    await automation?.run()
  } catch (error) {
    logRecurring(error, {
      area: 'ownerclan',
      operation,
      code,
      message: `${failure}: ${messageOf(error).slice(0, 160)}`,
    })
  }
}

/** The automatic orders of a store have gone wrong: only a person turns them on again. */
export function disableStore(
  { getSettings, setSettings }: Pick<SettingsStore, 'getSettings' | 'setSettings'>,
  storeId: string,
) {
  const { autoOrderStores } = getSettings()
  const setting = entryOf(autoOrderStores, storeId)
  if (!setting?.enabled) return
  setSettings({ autoOrderStores: { ...autoOrderStores, [storeId]: { ...setting, enabled: false } } })
}
