/*
 * Turns starting at login on or off, and tells whether the present start was such a one. An error
 * while the setting is read or changed is only logged, and one while the start is examined counts
 * as no.
 */
import type { Shell } from '../../../platform/shell'
import { messageOf } from '../../base/errors'
import { diag } from '../../diagnostics/diag'
import { type CommandLine, LOGIN_ARG } from '../command-line'

/** Sets whether the system starts an installed copy at login. A development run changes nothing there. */
export function applyLaunchAtLogin({ app, loginItem }: Pick<Shell, 'app' | 'loginItem'>, enabled: boolean) {
  if (!app.info.packaged || !loginItem.available()) return
  try {
    if (loginItem.get(LOGIN_ARG) !== enabled) loginItem.set(enabled, LOGIN_ARG)
  } catch (error) {
    diag.log({
      level: 'warn',
      area: 'app',
      operation: 'login-item',
      code: 'LOGIN_ITEM_FAILED',
      message: messageOf(error, '자동 실행 설정을 바꾸지 못했습니다.'),
    })
  }
}

export function launchedAtLogin(
  { app, loginItem }: Pick<Shell, 'app' | 'loginItem'>,
  line: CommandLine,
): boolean {
  try {
    // The command line is asked first, so its answer holds for a development run too.
    return line.launchedAtLogin || (app.info.packaged && loginItem.openedAtLogin())
  } catch {
    return false
  }
}
