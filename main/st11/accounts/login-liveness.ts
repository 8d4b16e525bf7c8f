import { HOUR, MINUTE } from '../../../shared/base/time'
import type { LoginState } from '../../../shared/market/login'
import { diag } from '../../diagnostics/diag'
import type { St11Slot } from './st11-slots'

/** Tells the log how long a login has lasted, once for each login that was lost. */
export class LoginLiveness {
  /** When each account was last seen logged in. */
  readonly #goodAt = new Map<string, number>()

  note({ slotId, loggedInAt }: St11Slot, state: LoginState, now: number) {
    if (state === 'logged-in') this.#goodAt.set(slotId, now)
    const goodAt = this.#goodAt.get(slotId)
    if (state !== 'logged-out' || goodAt === undefined) return
    this.#goodAt.delete(slotId)
    const since = loggedInAt === 0 ? '로그인 시각 모름' : `로그인 후 ${lasted(now - loggedInAt)}`
    diag.log({
      level: 'info',
      area: 'st11',
      operation: 'login',
      code: 'SESSION_EXPIRED',
      message: `11번가 로그인 풀림 — ${since}, 마지막 정상 확인 후 ${lasted(now - goodAt)}`,
    })
  }
}

function lasted(duration: number): string {
  const minutes = Math.max(0, Math.round(duration / MINUTE))
  const hours = Math.floor(minutes / (HOUR / MINUTE))
  return hours > 0 ? `${hours}시간 ${minutes % 60}분` : `${minutes}분`
}
