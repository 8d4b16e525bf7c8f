import { hostname } from 'node:os'
import { join } from 'node:path'
import type { Shell } from '../../platform/shell'
import { SettingsStore } from '../account/settings'
import { SettingsSyncEngine } from '../account/settings-sync'
import { Cleanup } from '../base/cleanup'
import { systemClock } from '../base/clock'
import { HttpClient } from '../base/http-client'
import { configureDiagnostics } from '../diagnostics/diag'
import { Diagnostics } from '../diagnostics/diagnostics'
import { configureAutomationLease } from '../market/automation-lease'
import { credentialSlots } from '../market/login/center-accounts'
import { CenterCredentials } from '../market/login/center-credentials'
import { governor } from '../market/market-governor'
import { kakaoDedupeKey } from '../notices/kakao-dedupe-key'
import { verifyLogin } from '../ownerclan/login'
import { OwnerclanVerification } from '../ownerclan/verification'
import { openSmartstoreSession } from '../smartstore/session'
import { openAccount } from './account'
import type { CommandLine } from './command-line'
import { afterCollection } from './life/after-collection'
import { DiagnosticsPublisher } from './life/diagnostics-publisher'
import { appInfo } from './life/install-identity'
import { LeaseReturn } from './life/lease-return'
import { maintain } from './life/maintenance'
import { SignedInLife } from './life/signed-in'
import { startTimers } from './life/timers'
import { Wake } from './life/wake'
import { MarketLogin } from './stores/market-login'
import type { Marketplaces } from './stores/marketplaces'
import { emptyInquiries } from './not-built/collectors'
import { emptyMarketplace } from './not-built/marketplace'
import { openCenter, openOrders } from './orders'
import { emitToPage } from './page-events'
import { answerRequests } from './requests'
import type { Services } from './services'
import { settingsHandlers } from './works/settings-handlers'
import { storeHandlers } from './stores/store-handlers'
import { StoreList } from './stores/store-list'
import { StoreSetup } from './stores/store-setup'
import { HiddenRelaunch } from './window/hidden-relaunch'
import { applyLaunchAtLogin, launchedAtLogin } from './window/login-item'
import { MainWindow } from './window/main-window'
import { TrayIcon } from './window/tray-icon'
import { WindowPlace } from './window/window-place'
import { worksOf } from './works/works'

export interface Places {
  /** The application's page. */
  page: string
  /** Its pictures. */
  assets: string
  /** Where all files go. */
  dataFolder: string
}

/**
 * Builds every service once and hands it what it needs. What one is handed is a function that looks at the moment of the
 * call, so that two services can use each other.
 */
export function assemble(shell: Shell, line: CommandLine, { page, assets, dataFolder }: Places) {
  const clock = systemClock
  const file = (name: string) => join(dataFolder, name)
  const ends = new Cleanup()
  const services: Services = {}
  const { info } = shell.app

  // What all others write to, and what holds them back since the last run.
  const diagnostics = new Diagnostics({ directory: dataFolder, version: info.version, clock })
  configureDiagnostics(diagnostics)
  ends.add(() => diagnostics.persist())
  governor.configure({ file: file('market-governor.json') })

  // The window and the tray.
  const mainWindow = new MainWindow({
    shell,
    page,
    icon: join(assets, 'icon.png'),
    place: new WindowPlace({ file: file('window-state.json'), clock }),
    answer: (...request) => answer(...request),
  })
  const emit = emitToPage(mainWindow.current)
  const relaunch = new HiddenRelaunch({
    file: file('relaunch-hidden'),
    clock,
    windowVisible: mainWindow.isVisible,
  })
  const tray = new TrayIcon({
    shell,
    icon: join(assets, info.platform === 'darwin' ? 'tray/trayTemplate.png' : 'tray/tray.png'),
    showWindow: mainWindow.show,
    quit: () => shell.app.quit(),
    collect() {
      orders.refreshOrders()
      inquiries.refreshInquiries().catch(() => {})
      if (life.signedIn()) services.inbox?.poll().catch(() => {})
    },
  })

  // The seller's account and their settings.
  const http = new HttpClient({ clock })
  ends.add(() => {
    // What is still being asked has not failed.
    configureDiagnostics()
    http.stop()
  })
  if (!RELEASE && line.standIns !== undefined) http.route(line.standIns)
  const settings = new SettingsStore({ file: file('settings.json'), clock })
  const { api, credentials, session } = openAccount({
    keyStore: shell.keyStore,
    http,
    dataFolder,
    expired: () => emit('auth', 'onExpired'),
    startServices: (...user) => life.start(...user),
    stopServices: () => life.stop(),
  })

  // Which of the account's computers does the automatic work.
  const copy = appInfo(info, dataFolder, clock.now())
  const identity = () => ({ ...copy, commands: services.commands !== undefined })
  const lease = configureAutomationLease({
    clock,
    label: line.asInstalled ? hostname() : `${hostname()} (개발)`,
    claim: (...computer) => api.claimAutomationLease(...computer, identity()),
    async heartbeat(...computer) {
      const reply = await api.heartbeatAutomationLease(...computer, line.asInstalled, identity())
      if (reply.commands?.length) services.commands?.run(reply.commands)
      return reply
    },
    release: (deviceId) => api.releaseAutomationLease(deviceId),
  })
  const sync = new SettingsSyncEngine({
    api,
    settings,
    standing: () => lease.standing(),
    file: file('settings-sync.json'),
    clock,
  })
  settings.onSharedChange(sync.onLocalChange)
  settings.onSettingsChanged((changed) => emit('app', 'onSettingsUpdated', changed))
  lease.onChanged((status) => {
    emit('automation', 'onChanged', status)
    // Only the computer with the automatic work hands in the account's first settings.
    if (sync.snapshot().version === 0) void sync.triggerSync()
  })

  // The marketplaces and the seller's stores there.
  const accounts = credentialSlots(credentials)
  const typedLogins = new CenterCredentials({
    clock,
    credentials,
    autoSave: () => settings.getSettings().centerCredentialAutoSave,
  })
  const smartstore = openSmartstoreSession({ dataFolder, clock, shell, credentials, typed: typedLogins })
  const marketplaces: Marketplaces = {
    naver: smartstore,
    toss: emptyMarketplace,
    st11: emptyMarketplace,
  }
  const list = new StoreList({ api, markets: marketplaces, reconcileSessions: smartstore.reconcileSessions })

  // What is collected there.
  const center = openCenter({ shell, smartstore, diagnostics })
  const orders = openOrders({
    clock,
    smartstore,
    center,
    listStores: list.collectorStores,
    publish: (snapshot) => emit('orders', 'onUpdated', snapshot),
  })
  const inquiries = emptyInquiries((snapshot) => emit('inquiries', 'onUpdated', snapshot))

  const logins = new MarketLogin({
    clock,
    stores: list,
    sessions: marketplaces,
    accounts,
    governor,
    settings: settings.getSettings,
    orders: {
      snapshot: () => orders.getOrdersSnapshot(),
      refresh: (storeIds) => orders.refreshStoreOrders(storeIds),
      clear: (storeId) => orders.clearStoreOrders(storeId),
    },
    inquiries: {
      refresh: (storeId) => inquiries.refreshInquiries(storeId),
      clear: (storeId) => inquiries.clearStoreInquiries(storeId),
    },
    notice: (notices) => services.inbox?.addLocalBatch(notices),
    kakao: (events) => services.kakao?.enqueue(events),
    kakaoDedupeKey,
    showAlerts: (cards) => emit('loginAlerts', 'onUpdated', cards),
  })
  ends.add(() => logins.stop())
  const { loginContinue } = logins

  const ownerclan = {
    verification: new OwnerclanVerification({ file: file('ownerclan-verification.json'), clock }),
    verifyLogin: (userName: string, password: string) => verifyLogin(http, userName, password),
    registerPartner() {},
  }
  const setup = new StoreSetup({
    listStores: () => api.listStores(),
    settings: settings.getSettings,
    markets: marketplaces,
    collectionOf: (storeId) => orders.getOrdersSnapshot().stores.find((store) => store.storeId === storeId),
    ownerclan,
    clock,
  })

  // What works while somebody is signed in.
  const life = new SignedInLife({
    installed: line.asInstalled,
    governor,
    lease,
    collectors: [orders, inquiries],
    services,
    sync,
    stores: list,
    logins: loginContinue,
    visit: () => api.visit(),
    showManualTasks: tray.updateManualTaskBadge,
  })
  ends.add(() => void life.stop())
  const leaseReturn = new LeaseReturn({ clock, lease, quit: () => shell.app.quit() })
  shell.app.onBeforeQuit(leaseReturn.beforeQuit, { first: true })

  const wake = new Wake({
    clock,
    power: shell.power,
    online: () => shell.online(),
    signedIn: life.signedIn,
    lease,
    orders,
    inquiries,
    services,
    sync,
    logins: loginContinue,
    forgetLoginChecks: smartstore.invalidateLoginChecks,
  })
  diagnostics.setConnectivity(wake)
  const publisher = new DiagnosticsPublisher({
    clock,
    diagnostics,
    services,
    show: (snapshot) => emit('diagnostics', 'onUpdated', snapshot),
  })
  ends.add(
    () => wake.stop(),
    () => publisher.stop(),
    orders.onCollected(
      afterCollection({ automationOwner: () => lease.automationOwner(), services, logins: loginContinue }),
    ),
    startTimers(clock, {
      logins: () => life.signedIn() && loginContinue.check('tick').catch(() => {}),
      maintenance: () =>
        maintain({
          signedIn: life.signedIn,
          services,
          diagnostics,
          governor,
          storeIds: () => list.known().map(({ storeId }) => storeId),
          smartstore,
          ...center,
        }),
    }),
  )

  // The desktop follows the settings.
  const applyPreventSleep = (on: boolean) => void shell.power.preventSleep(on)
  const { preventSleep, launchAtLogin } = settings.getSettings()
  applyPreventSleep(preventSleep)
  ends.add(() => applyPreventSleep(false))
  applyLaunchAtLogin(shell, launchAtLogin)

  const works = worksOf({
    shell,
    api,
    session,
    diagnostics,
    lease,
    services,
    logins,
    list,
    marketplaces,
    smartstore,
    accounts,
    orders,
    inquiries,
    settings: settingsHandlers({
      settings,
      applyPreventSleep,
      applyLaunchAtLogin: (on) => applyLaunchAtLogin(shell, on),
      applySystemNotices() {},
      async applyMcpSettings() {},
    }),
    stores: storeHandlers({
      api,
      list,
      setup,
      settings,
      markets: marketplaces,
      verifyLogin: ownerclan.verifyLogin,
      saveStashedCenterCredential: (...login) => typedLogins.saveStashedCenterCredential(...login),
      refreshOrders: (storeId) => orders.refreshStoreOrders([storeId]),
      forgetCollected(storeId) {
        orders.clearStoreOrders(storeId, true)
        inquiries.clearStoreInquiries(storeId, true)
      },
      clock,
    }),
  })
  const answer = answerRequests(works, { asUser: (work) => governor.asUser(work), complete: !RELEASE })

  return {
    mainWindow,
    tray,
    settings,
    http,
    emit,
    /** Nobody looks: the system started it with the others, or an update restarted it. */
    startsHidden: () => launchedAtLogin(shell, line) || relaunch.consume(),
    stop: () => ends.run(),
  }
}
