import type { Handlers } from '../../../shared/bridge-contract'
import type { AppContext } from '../app-context'
import type { Account } from '../open-account'
import type { Stores } from '../open-stores'
import { inquiryHandlers, orderHandlers } from './collector-handlers'
import { errorReportHandlers } from './error-report-handlers'
import { marketHandlers } from '../../stores/market-handlers'
import type { settingsHandlers } from './settings-handlers'

/** What the main process does for each request of the page. */
export function handlersOf(
  { shell, diagnostics }: AppContext,
  { api, session, lease }: Account,
  stores: Stores,
  settings: ReturnType<typeof settingsHandlers>,
): Handlers {
  const { naverAddresses } = stores
  const { loginContinue, loginAlerts } = stores.logins
  const updates = () => ({
    currentVersion: shell.app.info.version,
    status: 'dev' as const,
    message: '개발 실행에서는 업데이트를 확인하지 않습니다',
  })
  return {
    updates: { get: updates, check: updates },
    diagnostics: {
      get: () => diagnostics.snapshot(),
      resume: (operation) => diagnostics.resume(operation),
      openLogs: () =>
        shell.openFolder(diagnostics.logsPath).catch((cause) => {
          throw new Error('로그 폴더를 열지 못했습니다.', { cause })
        }),
    },
    errorReports: errorReportHandlers(api),
    kakao: { status: () => ({ available: false }) },
    login: { stop: () => loginContinue.stop() },
    loginAlerts: { get: () => loginAlerts.snapshot() },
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
    stores: {
      ...stores.handlers,
      naverAddresses: naverAddresses.naverAddressBookView,
      saveNaverAddresses: naverAddresses.saveNaverAddressSelection,
      searchNaverAddress: naverAddresses.searchNaverAddress,
      createNaverAddressBook: naverAddresses.createNaverAddressBook,
    },
    orders: orderHandlers(stores),
    inquiries: inquiryHandlers(stores),
    // Nothing is being registered or deleted.
    productRegistration: { get: () => undefined },
    productDeletion: { get: () => undefined },
    ...marketHandlers(stores),
    app: {
      ...settings,
      copyText: (text) =>
        shell.clipboard.writeText(text).catch((cause) => {
          throw new Error('클립보드로 복사하지 못했습니다.', { cause })
        }),
    },
    automation: { status: () => lease.snapshot(), claim: () => lease.claim() },
  }
}
