import { join } from 'node:path'
import { type Installer, systemInstaller } from '../../../platform/desktop/updates/installer'
import { UpdateEngine } from '../../../platform/desktop/updates/update-engine'
import type { AppContext } from '../app-context'
import type { Inquiries } from './open-inquiries'
import type { Life } from './open-life'
import type { RoomHandlers } from '../room-handlers'
import { AppUpdates } from '../updates/app-updates'
import { HiddenRelaunch } from '../window/hidden-relaunch'
import type { MainWindow } from '../window/main-window'

export type Updates = ReturnType<typeof openUpdates>

/** In a development run the package is a program for Node. */
const developmentInstaller: Installer = {
  unattended: true,
  command: ({ path, form, pid }) => [process.execPath, [path, form, String(pid)]],
}

/** Keeps an installed copy up to date. */
export function openUpdates(
  { shell, line, clock, dataFolder, file, http, emit, notices, ends }: AppContext,
  life: Life,
  mainWindow: Pick<MainWindow, 'isVisible'>,
  inquiries: Pick<Inquiries, 'draftedAt'>,
) {
  const { app } = shell
  const publicKeys = RELEASE ? UPDATE_KEYS : (line.updateKeys ?? [])
  const engine =
    publicKeys.length === 0
      ? undefined
      : new UpdateEngine({
          folder: join(dataFolder, 'updates'),
          version: app.info.version,
          feed: UPDATE_FEED,
          publicKeys,
          async open(url, signal) {
            const { status, body } = await http.get(url, { signal })
            if (status === 200) return body
            body.destroy()
            throw new Error(`The release feed answers with the status ${status}`)
          },
          installer: () => (RELEASE ? systemInstaller() : developmentInstaller),
          quit: () => app.quit(),
        })
  const relaunch = new HiddenRelaunch({
    file: file('relaunch-hidden'),
    clock,
    windowVisible: mainWindow.isVisible,
  })
  const updates = new AppUpdates({
    clock,
    version: app.info.version,
    engine,
    busy: life.isBusy,
    idleSeconds: () => shell.idleSeconds(),
    draftedAt: inquiries.draftedAt,
    beforeUnattendedRestart: relaunch.markHiddenRelaunch,
    notice: (notice) => notices.emit([notice]),
    changed: (state) => emit('updates', 'onUpdated', state),
    file: file('update-restart.json'),
  })
  // Before the lease is given back: a quit that is put off still needs it.
  app.onBeforeQuit(updates.beforeQuit, { first: true })
  updates.start()
  ends.add(shell.power.on('shutdown', updates.giveWay), app.onGiveWay(updates.giveWay), () => updates.stop())
  return {
    updates,
    handlers: {
      updates: { get: updates.snapshot, check: updates.check, restart: () => updates.restart() },
    } satisfies RoomHandlers,
  }
}
