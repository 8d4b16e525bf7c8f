import { join } from 'node:path'
import type { Shell } from '../../platform/shell'
import { Cleanup } from '../base/cleanup'
import { systemClock } from '../base/clock'
import { HttpClient } from '../base/http-client'
import { classifyError } from '../diagnostics/classify'
import { configureDiagnostics, diag } from '../diagnostics/diag'
import { Diagnostics } from '../diagnostics/logger'
import { logFileTroubles } from '../diagnostics/file-troubles'
import { governor } from '../market/market-governor'
import { PLAYED_PACE } from '../market/market-limits'
import type { CommandLine } from './command-line'
import type { AppContext } from './app-context'
import { openLife } from './life/open-life'
import { openRemoteControl } from './development/remote-control'
import { openAccount } from './open-account'
import { emitToPage } from './page-events'
import { answerRequests } from './requests'
import type { Places } from './start'
import { openStores } from './open-stores'
import { applyLaunchAtLogin } from './window/login-item'
import type { MainWindow } from './window/main-window'
import { TrayIcon } from './window/tray'
import { settingsHandlers } from './handlers/settings-handlers'
import { handlersOf } from './handlers/handlers'

/**
 * Builds every service once and hands it what it needs. What one is handed is a function that looks at the moment of the
 * call, so that two services can use each other. Answers what the page asks.
 */
export function assemble(
  shell: Shell,
  line: CommandLine,
  { assets, dataFolder }: Places,
  mainWindow: MainWindow,
) {
  const clock = systemClock
  const file = (name: string) => join(dataFolder, name)
  const ends = new Cleanup()
  const { app } = shell
  app.onWillQuit(() => ends.run())

  // First what all others write to, and what holds them back since the last run.
  const diagnostics = new Diagnostics({ directory: dataFolder, version: app.info.version, clock })
  configureDiagnostics(diagnostics)
  ends.add(() => diagnostics.persist(), logFileTroubles(clock))
  governor.configure({ file: file('market-governor.json') })

  const emit = emitToPage(mainWindow.current)
  const context: AppContext = { shell, line, clock, dataFolder, file, diagnostics, emit, services: {}, ends }

  const http = new HttpClient({ clock })
  ends.add(() => {
    // What is still being asked has not failed.
    configureDiagnostics()
    http.stop()
  })
  if (!RELEASE && line.standIns !== undefined) {
    http.route(line.standIns)
    governor.configure({ pace: PLAYED_PACE })
  }

  const account = openAccount(context, http, {
    startKovelaServices: (...user) => life.start(...user),
    stopKovelaServices: () => life.stop(),
  })
  const stores = openStores(context, http, account)
  const tray = new TrayIcon({
    shell,
    icon: join(assets, app.info.platform === 'darwin' ? 'tray/trayTemplate.png' : 'tray/tray.png'),
    showWindow: mainWindow.showAppWindow,
    quit: () => app.quit(),
    collect() {
      stores.orders.refreshOrders()
      stores.inquiries.refreshInquiries().catch(() => {})
      if (life.signedIn()) context.services.notificationInbox?.poll().catch(pollFailed)
    },
  })
  const life = openLife(context, account, stores, tray.updateManualTaskBadge)

  // The desktop follows the settings.
  const { settings } = account
  const applyPreventSleep = (on: boolean) => void shell.power.preventSleep(on)
  const { preventSleep, launchAtLogin } = settings.getSettings()
  applyPreventSleep(preventSleep)
  ends.add(() => applyPreventSleep(false))
  applyLaunchAtLogin(shell, launchAtLogin)

  const handlers = handlersOf(
    context,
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
  const answer = answerRequests(handlers, { asUser: (work) => governor.asUser(work), complete: !RELEASE })

  // It can go on without its window, from the tray.
  tray.create()
  ends.add(() => tray.destroy())
  const windowsClosed = () => {
    if (settings.getSettings().closeToTray && tray.staysOpen()) return
    // On macOS an application stays in the menu bar without a window.
    if (app.info.platform !== 'darwin') app.quit()
  }
  app.onAllWindowsClosed(windowsClosed)
  // It was closed before anybody listened.
  if (mainWindow.current() === undefined) windowsClosed()
  shell.onWindowsLost(mainWindow.showAppWindow)
  app.onActivate(mainWindow.showAppWindow)

  if (!RELEASE && line.remoteControlFd !== undefined) {
    const tell = openRemoteControl(line.remoteControlFd, { shell, http, mainWindow, emit })
    tell('services-ready')
    mainWindow.onPageShown(() => tell('page-shown'))
  }
  return answer
}

const pollFailed = (error: unknown) =>
  diag.log({
    level: 'warn',
    area: 'kovela',
    operation: 'inbox',
    code: 'POLL_FAILED',
    message: '알림을 가져오지 못했습니다',
    cls: classifyError(error),
  })
