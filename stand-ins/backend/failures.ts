import type { Failure } from '../server'

/** Ways in which a call to the backend can fail: `backend.site.fail('GET /stores', failures.tooMany)`. */
export const failures = {
  sessionInvalid: { status: 401, body: { code: 'SESSION_INVALID', message: '세션이 만료되었습니다.' } },
  sessionRequired: { status: 401, body: { code: 'SESSION_REQUIRED', message: '로그인이 필요합니다.' } },
  forbidden: { status: 401, body: { code: 'ACCOUNT_LOCKED', message: '잠긴 계정입니다.' } },
  refused: { status: 400, body: { code: 'INVALID', message: '요청을 확인하세요.' } },
  codeAlone: { status: 400, body: { code: 'INVALID' } },
  html: { status: 502, body: '<html><h1>Bad Gateway</h1></html>' },
  emptySuccess: { status: 200 },
  htmlSuccess: { status: 200, body: '<html>점검 중</html>' },
  tooMany: { status: 429, body: { code: 'RATE_LIMITED', message: '잠시 후 다시 시도하세요.' } },
  unavailable: { status: 503 },
  dropped: { ending: 'dropped' },
  silence: { ending: 'silence' },
  headersThenSilence: { ending: 'headers-then-silence' },
  late: { delayMs: 500 },
} as const satisfies Record<string, Failure>
