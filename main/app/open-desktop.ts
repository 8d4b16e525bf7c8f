import { join } from 'node:path'
import type { AppContext } from './app-context'
import type { Account } from './open-account'
import type { Inquiries } from './open-inquiries'
import type { Notices } from './open-notices'
import type { Life } from './open-life'
import type { RoomHandlers } from './room-handlers'
import type { MainWindow } from './window/main-window'
import { TrayIcon } from './window/tray'

/** The icon in the tray, and what happens when the last window closes. */
export function openDesktop(
  { shell, assets, ends }: AppContext,
  { settings }: Account,
  life: Life,
  { mainWindow, inquiries, notices }: { mainWindow: MainWindow; inquiries: Inquiries; notices: Notices },
) {
  const { app } = shell
  const tray = new TrayIcon({
    shell,
    icon: join(assets, app.info.platform === 'darwin' ? 'tray/trayTemplate.png' : 'tray/tray.png'),
    showWindow: mainWindow.showAppWindow,
    quit: () => app.quit(),
    collect: life.refresh,
  })
  life.add({ stop: () => tray.updateManualTaskBadge(0) })
  ends.add(inquiries.onOpenCount(tray.updateInquiryBadge), notices.onManualTasks(tray.updateManualTaskBadge))
  tray.create()
  ends.add(() => tray.destroy())

  const windowsClosed = () => {
    if (settings.getSettings().closeToTray && tray.staysOpen()) return
    // On macOS an application stays in the menu bar without a window.
    if (app.info.platform !== 'darwin') app.quit()
  }
  app.onAllWindowsClosed(windowsClosed)
  // The window opened before this listener was registered, so it may have closed already.
  if (mainWindow.current() === undefined) windowsClosed()
  shell.onWindowsLost(mainWindow.showAppWindow)
  app.onActivate(mainWindow.showAppWindow)

  return {
    handlers: {
      app: {
        copyText: (text) =>
          shell.clipboard.writeText(text).catch((cause) => {
            throw new Error('클립보드로 복사하지 못했습니다.', { cause })
          }),
      },
    } satisfies RoomHandlers,
  }
}
