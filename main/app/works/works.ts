import type { Shell } from '../../../platform/shell'
import type { Works } from '../../../shared/bridge-contract'
import type { AccountSession } from '../../account/account-session'
import type { KovelaApi } from '../../account/kovela-api'
import type { Diagnostics } from '../../diagnostics/diagnostics'
import type { AutomationLeaseManager } from '../../market/automation-lease'
import type { MarketLogin } from '../stores/market-login'
import { notBuilt } from '../not-built/calls'
import type { Services } from '../services'
import type { settingsHandlers } from './settings-handlers'
import type { storeHandlers } from '../stores/store-handlers'
import { type CollectorWorksDeps, inquiryWorks, orderWorks } from './collector-works'
import { errorReportWorks } from './error-report-works'
import { type MarketWorksDeps, marketWorks } from './market-works'
import { placedByHand } from './order-actions'

interface WorksDeps extends MarketWorksDeps, CollectorWorksDeps {
  shell: Pick<Shell, 'app' | 'clipboard' | 'openFolder'>
  api: KovelaApi
  session: AccountSession
  stores: ReturnType<typeof storeHandlers>
  settings: ReturnType<typeof settingsHandlers>
  diagnostics: Diagnostics
  lease: AutomationLeaseManager
  services: Services
  logins: MarketLogin
}

/** What the main process does for each request of the page. */
export function worksOf(deps: WorksDeps): Works {
  const { shell, api, session, stores, settings, diagnostics, lease, services, logins } = deps
  const updates = () => ({
    currentVersion: shell.app.info.version,
    status: 'dev' as const,
    message: '개발 실행에서는 업데이트를 확인하지 않습니다',
  })
  return {
    ...notBuilt,
    updates: { ...notBuilt.updates, get: updates, check: updates },
    diagnostics: {
      get: () => diagnostics.snapshot(),
      resume: (operation) => diagnostics.resume(operation),
      openLogs: () =>
        shell.openFolder(diagnostics.logsPath).catch((cause) => {
          throw new Error('로그 폴더를 열지 못했습니다.', { cause })
        }),
    },
    errorReports: { ...notBuilt.errorReports, ...errorReportWorks(api) },
    kakao: { status: () => ({ available: false }) },
    login: { stop: () => logins.loginContinue.stop() },
    loginAlerts: { get: () => logins.loginAlerts.snapshot() },
    auth: {
      restore: () => session.restore(),
      savedCredential: () => session.savedCredential(),
      signIn: (...account) => session.signIn(...account),
      signUp: (...account) => session.signUp(...account),
      signOut: () => session.signOut(),
      profile: () => session.profile(),
      updateProfile: (patch) => session.updateProfile(patch),
      changePassword: (request) => session.changePassword(request),
    },
    stores: { ...notBuilt.stores, ...stores },
    orders: orderWorks(deps),
    inquiries: { ...notBuilt.inquiries, ...inquiryWorks(deps) },
    // Nothing is being registered or deleted.
    productRegistration: { get: () => undefined },
    productDeletion: { get: () => undefined },
    ...marketWorks(deps),
    actions: {
      ...notBuilt.actions,
      placeOwnerclanOrder: placedByHand(services, notBuilt.actions.placeOwnerclanOrder),
    },
    app: { ...settings, copyText: (text) => shell.clipboard.writeText(text) },
    automation: { status: () => lease.snapshot(), claim: () => lease.claim() },
  }
}
