import { join } from 'node:path'
import type { Shell } from '../../platform/shell'
import { Cleanup } from '../base/cleanup'
import { systemClock } from '../base/clock'
import { HttpClient } from '../base/http-client'
import { configureDiagnostics } from '../diagnostics/diag'
import { Diagnostics } from '../diagnostics/diagnostics'
import { governor } from '../market/market-governor'
import type { CommandLine } from './command-line'
import type { Ground } from './ground'
import { openLife } from './life/open-life'
import { openAccount } from './open-account'
import { emitToPage } from './page-events'
import { answerRequests } from './requests'
import { openStores } from './stores/open-stores'
import { HiddenRelaunch } from './window/hidden-relaunch'
import { applyLaunchAtLogin, launchedAtLogin } from './window/login-item'
import { MainWindow } from './window/main-window'
import { TrayIcon } from './window/tray-icon'
import { WindowPlace } from './window/window-place'
import { settingsHandlers } from './works/settings-handlers'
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
  const { info } = shell.app

  // First what all others write to, and what holds them back since the last run.
  const diagnostics = new Diagnostics({ directory: dataFolder, version: info.version, clock })
  configureDiagnostics(diagnostics)
  ends.add(() => diagnostics.persist())
  governor.configure({ file: file('market-governor.json') })

  const mainWindow = new MainWindow({
    shell,
    page,
    icon: join(assets, 'icon.png'),
    place: new WindowPlace({ file: file('window-state.json'), clock }),
    answer: (...request) => answer(...request),
  })
  const emit = emitToPage(mainWindow.current)
  const ground: Ground = { shell, line, clock, dataFolder, file, diagnostics, emit, services: {}, ends }

  const http = new HttpClient({ clock })
  ends.add(() => {
    // What is still being asked has not failed.
    configureDiagnostics()
    http.stop()
  })
  if (!RELEASE && line.standIns !== undefined) http.route(line.standIns)

  const account = openAccount(ground, http, {
    startServices: (...user) => life.start(...user),
    stopServices: () => life.stop(),
  })
  const stores = openStores(ground, http, account)
  const tray = new TrayIcon({
    shell,
    icon: join(assets, info.platform === 'darwin' ? 'tray/trayTemplate.png' : 'tray/tray.png'),
    showWindow: mainWindow.show,
    quit: () => shell.app.quit(),
    collect() {
      stores.orders.refreshOrders()
      stores.inquiries.refreshInquiries().catch(() => {})
      if (life.signedIn()) ground.services.inbox?.poll().catch(() => {})
    },
  })
  const life = openLife(ground, account, stores, tray.updateManualTaskBadge)

  // The desktop follows the settings.
  const { settings } = account
  const applyPreventSleep = (on: boolean) => void shell.power.preventSleep(on)
  const { preventSleep, launchAtLogin } = settings.getSettings()
  applyPreventSleep(preventSleep)
  ends.add(() => applyPreventSleep(false))
  applyLaunchAtLogin(shell, launchAtLogin)

  const works = worksOf(
    ground,
    account,
    stores,
    settingsHandlers({
      settings,
      applyPreventSleep,
      applyLaunchAtLogin: (on) => applyLaunchAtLogin(shell, on),
      applySystemNotices() {},
      async applyMcpSettings() {},
    }),
  )
  const answer = answerRequests(works, { asUser: (work) => governor.asUser(work), complete: !RELEASE })

  const relaunch = new HiddenRelaunch({
    file: file('relaunch-hidden'),
    clock,
    windowVisible: mainWindow.isVisible,
  })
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
