import { join } from 'node:path'
import { diag } from '../../diagnostics/diag'
import type { AppContext } from '../app-context'
import type { Account } from './open-account'
import type { Inquiries } from './open-inquiries'
import type { Notices } from './open-notices'
import type { Life } from './open-life'
import type { RoomHandlers } from '../room-handlers'
import type { MainWindow } from '../window/main-window'
import { SIGN_IN_AGAIN, TrayIcon } from '../window/tray'

/** The icon in the tray, and what happens when the last window closes. */
export function openDesktop(
  { shell, assets, dataFolder, ends, emit }: AppContext,
  { settings, onWaitsForPerson }: Account,
  life: Life,
  { mainWindow, inquiries, notices }: { mainWindow: MainWindow; inquiries: Inquiries; notices: Notices },
) {
  const { app } = shell
  let openCount = 0
  const showCount = () => emit('app', 'onOpenCount', openCount)
  const tray = new TrayIcon({
    shell,
    icon: join(assets, app.info.platform === 'darwin' ? 'tray/trayTemplate.png' : 'tray/tray.png'),
    showWindow: mainWindow.showAppWindow,
    quit: () => app.quit(),
    collect: life.refresh,
    badge(count) {
      openCount = count
      showCount()
    },
  })
  life.add({ stop: () => tray.updateManualTaskBadge(0) })
  ends.add(
    inquiries.onOpenCount(tray.updateInquiryBadge),
    notices.onManualTasks(tray.updateManualTaskBadge),
    mainWindow.onPageShown(showCount),
  )
  let told: { close(): void } | undefined
  ends.add(
    () => told?.close(),
    onWaitsForPerson((waits) => {
      tray.signInNeeded(waits)
      told?.close()
      told = undefined
      const isSeen = mainWindow.isVisible() && !mainWindow.current()?.isMinimized()
      // Its page says it, too.
      if (!waits || isSeen) return
      told = shell.notices.show({
        title: SIGN_IN_AGAIN,
        body: '코벨라 로그인이 끝나 주문 수집과 자동 처리가 멈췄습니다.',
        onClick: mainWindow.showAppWindow,
      })
    }),
  )
  tray.create()
  ends.add(() => tray.destroy())

  const windowsClosed = () => {
    if (mainWindow.isWanted()) return
    if (settings.getSettings().closeToTray && tray.staysOpen()) return
    // On macOS an application stays in the menu bar without a window.
    if (app.info.platform !== 'darwin') app.quit()
  }
  app.onAllWindowsClosed(windowsClosed)
  // The window opened before this listener was registered, so it may have closed already.
  windowsClosed()
  const logCrash = (code: string, message: string, errorCode?: string) =>
    diag.log({ level: 'error', area: 'app', operation: 'window', code, message, errorCode })
  mainWindow.onPageCrashed(() => logCrash('PAGE_CRASHED', '코벨라 화면이 갑자기 멈추어 다시 불러옵니다.'))
  shell.onBrowserDied((how) => {
    logCrash('BROWSER_DIED', '브라우저가 갑자기 종료되어 다시 시작합니다.', how)
    // The person had closed the main window, and the last other one was lost now.
    const isReachable = mainWindow.isWanted() || tray.isShown() || app.info.platform === 'darwin'
    if (!isReachable) mainWindow.showAppWindow()
  })
  app.onActivate(mainWindow.showAppWindow)

  return {
    handlers: {
      app: {
        openDataFolder: () =>
          shell.openFolder(dataFolder).catch((cause) => {
            throw new Error('폴더를 열지 못했습니다.', { cause })
          }),
        copyText: (text) => shell.clipboard.writeText(text).catch(notCopied),
        copyTable: (rows) => shell.clipboard.writeTable(rows).catch(notCopied),
      },
    } satisfies RoomHandlers,
  }
}

function notCopied(cause: unknown): never {
  throw new Error('클립보드로 복사하지 못했습니다.', { cause })
}
