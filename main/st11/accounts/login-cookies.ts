import type { BrowserSession, Cookie } from '../../../platform/shell'
import { DAY, SECOND } from '../../../shared/base/time'
import { diag } from '../../diagnostics/diag'
import { ST11_PARENT } from '../hosts'

/** How long a login is kept. The seller office's own cookies end with the browser. */
const LOGIN_LIFE_MS = 7 * DAY

/** Keeps the login across restarts. Cookies that have an end already keep it. Never rejects. */
export async function persistSessionCookies({ cookies }: Pick<BrowserSession, 'cookies'>, now: number) {
  const expires = Math.floor((now + LOGIN_LIFE_MS) / SECOND)
  try {
    const present = await cookies.list({ domain: ST11_PARENT })
    // One that can't be set must not keep the others from being saved.
    await Promise.allSettled(
      present.filter(endsWithBrowser).map((cookie) => cookies.set({ ...cookie, expires })),
    )
    await cookies.flush()
  } catch {
    diag.log({
      level: 'warn',
      area: 'st11',
      operation: 'login',
      code: 'COOKIE_SAVE_FAILED',
      message: '11번가 로그인 쿠키를 저장하지 못했습니다.',
    })
  }
}

/** Tells the log which cookies a login has brought, by name. If logins don't last, that shows why. */
export async function logLoginCookies({ cookies }: Pick<BrowserSession, 'cookies'>, now: number) {
  const present = await cookies.list({ domain: ST11_PARENT }).catch(() => [])
  const names = (wanted: (cookie: Cookie) => boolean) =>
    present
      .filter(wanted)
      .map(({ name }) => name)
      .join(', ') || '없음'
  const lasting = ({ expires = 0 }: Cookie) => expires * SECOND > now + DAY
  diag.log({
    level: 'info',
    area: 'st11',
    operation: 'login',
    code: 'LOGIN_COOKIES',
    message: `로그인 직후 쿠키 — 세션 전용: ${names(endsWithBrowser)} / 하루 넘게 유지: ${names(lasting)}`,
  })
}

const endsWithBrowser = ({ expires }: Cookie) => expires === undefined
