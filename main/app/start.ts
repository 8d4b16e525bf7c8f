import type { Shell } from '../../platform/shell'
import { assemble, type Places } from './assemble'
import type { CommandLine } from './command-line'
import { openDevelopmentHand } from './development-hand'
import { chromeUserAgent } from './window/user-agent'

/** From the start of the process to the main window. Resolves when the window shows its page. */
export async function start(shell: Shell, line: CommandLine, places: Places) {
  const { app } = shell
  // A launch that comes while this one still starts waits for its window, and opens no second one.
  let shallShow = false
  let show = () => {
    shallShow = true
  }
  const alone = await app.lockInstance(() => show())
  if (!alone) {
    app.quit()
    return
  }
  await app.ready
  // Before the first session is opened: each keeps what it was told.
  shell.userAgent(chromeUserAgent(app.info.platform))

  const application = assemble(shell, line, places)
  const { mainWindow, tray, settings } = application
  app.onWillQuit(application.stop)
  tray.create()
  app.onAllWindowsClosed(() => {
    if (settings.getSettings().closeToTray && tray.staysOpen()) return
    // On macOS an application stays in the menu bar without a window.
    if (app.info.platform !== 'darwin') app.quit()
  })
  shell.onWindowsLost(mainWindow.show)
  app.onActivate(mainWindow.show)
  if (!RELEASE && line.handFd !== undefined) {
    const tell = openDevelopmentHand(line.handFd, { shell, ...application })
    tell('services-ready')
    mainWindow.onPageShown(() => tell('page-shown'))
  }
  await mainWindow.open({ hidden: application.startsHidden() })
  show = mainWindow.show
  if (shallShow) show()
}
