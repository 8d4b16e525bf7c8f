import type { LoginStatus } from '../../../shared/market/login'
import { classifyHttpStatus } from '../../diagnostics/classify'
import { diag } from '../../diagnostics/diag'
import type { AccountSlot } from '../../market/market-session'

/** Logs what the center has answered about each account, when that has changed. */
export class StatusLog {
  readonly #logged = new Map<string, string>()

  write({ slotId }: AccountSlot, init: number, access: number | undefined, { state }: LoginStatus) {
    const line = `login/init=${init} front-access-control=${access ?? '-'} → ${state}`
    if (this.#logged.get(slotId) === line) return
    this.#logged.set(slotId, line)
    const status = access ?? init
    diag.log({
      level: state === 'error' ? 'warn' : 'info',
      area: 'smartstore',
      operation: 'login',
      code: state === 'logged-in' ? 'SUCCESS' : 'LOGIN_STATUS',
      message: '센터 로그인 상태 확인',
      http: { method: 'GET', path: '/api/login/init', status },
      cls: classifyHttpStatus(status),
    })
  }

  forget({ slotId }: AccountSlot) {
    this.#logged.delete(slotId)
  }
}
