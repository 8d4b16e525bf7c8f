import type { Shell } from '../../platform/shell'
import { systemClock } from '../base/clock'
import { HttpClient } from '../base/http-client'
import { openAccount } from './account'
import type { CommandLine } from './command-line'
import { openDevelopmentHand } from './development-hand'
import { MainWindow } from './main-window'
import { emitToPage } from './page-events'
import { answerRequests } from './requests'
import { worksOf } from './works'

export interface Places {
  /** The application's page. */
  page: string
  /** Where all files go. */
  dataFolder: string
}

/** Builds the application on its shell, each service once. Resolves when the main window shows its page. */
export async function start(shell: Shell, line: CommandLine, { page, dataFolder }: Places) {
  const http = new HttpClient({ clock: systemClock })
  if (!RELEASE && line.standIns !== undefined) http.route(line.standIns)

  const { session } = openAccount({
    keyStore: shell.keyStore,
    http,
    dataFolder,
    expired: () => emit('auth', 'onExpired'),
  })
  const answer = answerRequests(worksOf({ shell, session }), {
    // No automatic work exists that a person's could go before.
    asUser: (work) => work(),
    complete: !RELEASE,
  })
  const mainWindow = new MainWindow({ shell, page, answer })
  const emit = emitToPage(mainWindow.current)

  if (!(await shell.app.lockInstance(mainWindow.show))) {
    shell.app.quit()
    return
  }
  // On macOS an application stays in the menu bar without a window.
  shell.app.onAllWindowsClosed(() => {
    if (shell.app.info.platform !== 'darwin') shell.app.quit()
  })
  shell.onWindowsLost(mainWindow.show)
  shell.app.onActivate(mainWindow.show)
  shell.app.onWillQuit(() => http.stop())

  await shell.app.ready
  if (!RELEASE && line.handFd !== undefined) {
    const tell = openDevelopmentHand(line.handFd, { shell, http, mainWindow, emit })
    mainWindow.onPageShown(() => tell('page-shown'))
  }
  await mainWindow.open()
}
