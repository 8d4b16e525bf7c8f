import { AppCommands } from '../../notices/app-commands'
import { collectEnvironment } from '../../notices/error-report-payload'
import { ErrorReports } from '../../notices/error-reports'
import type { OrderCollector } from '../../orders/collector'
import type { StoreList } from '../../stores/store-list'
import type { AppContext } from '../app-context'
import type { Account } from './open-account'
import type { DiagnosticsRoom } from './open-diagnostics'
import type { Life } from './open-life'
import type { Updates } from './open-updates'
import type { RoomHandlers } from '../room-handlers'
import type { MainWindow } from '../window/main-window'

export type Support = ReturnType<typeof openSupport>

interface SupportOptions {
  orders: OrderCollector
  stores: StoreList
  updates: Updates['updates']
  reporter: DiagnosticsRoom['reporter']
  mainWindow: MainWindow
}

/** What the seller reports to the maker, and what the maker's support asks of this copy. */
export function openSupport(
  { shell, clock, dataFolder, notices, ends }: AppContext,
  { api, settings }: Account,
  life: Life,
  { orders, stores, updates, reporter, mainWindow }: SupportOptions,
) {
  /** What a report tells of this computer. */
  const environment = async () =>
    collectEnvironment({
      app: shell.app.info,
      userDataPath: dataFolder,
      displays: await shell.displays(),
      update: updates.snapshot(),
      settings: settings.getSettings(),
      stores: stores.knownStores().map(({ storeId, marketplaceType = 'naver' }) => ({
        marketplace: marketplaceType,
        state: orders.getOrdersSnapshot().stores.find((row) => row.storeId === storeId)?.state,
      })),
    })
  const errorReports = new ErrorReports({
    api,
    shell,
    mainWindow: mainWindow.current,
    diagnostics: reporter.preview,
    environment,
  })
  const commands = new AppCommands({
    clock,
    report: errorReports.sendRequested,
    updates,
    reply: (commandId, result) =>
      api.postAppCommandResult(commandId, { installId: life.installId, ...result }),
    notice: (notice) => notices.emit([notice]),
  })
  ends.add(life.onAppCommands(commands.run))
  return {
    environment,
    errorReports,
    handlers: { errorReports: errorReports.handlers } satisfies RoomHandlers,
  }
}
