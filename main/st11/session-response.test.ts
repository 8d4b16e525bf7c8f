import { expect, test } from 'vitest'
import type { CapabilityEndpoint } from '../../shared/diagnostics/capability'
import type { RawAnswer } from '../market/center/center-answer'
import {
  type AccountAnswers,
  classifySt11Status,
  isSt11TwoFactorPage,
  judgeSt11Response,
  ST11_TWO_FACTOR_MESSAGE,
  st11BlockMessage,
  st11BodyHint,
  st11CooldownHint,
  st11ManualProbeAllowed,
  withTwoFactor,
} from './session-response'

const page = { data: '<b>', parsed: false, length: 1234 }
const path = '/'

test.each<[RawAnswer, Partial<CapabilityEndpoint> | undefined, string, string?]>([
  [{ status: 401, data: {} }, {}, 'auth', '11번가 로그인이 필요합니다.'],
  [{ status: 403, ...page }, {}, 'auth', '11번가 로그인이 필요합니다.'],
  [{ status: 429, data: {} }, {}, 'upstream', 'HTTP 429'],
  [{ status: 404, data: {} }, { notFoundOk: true }, 'business', 'HTTP 404 (대상 없음)'],
  [{ status: 404, data: { message: 'gone' } }, {}, 'drift', 'HTTP 404'],
  [{ status: 400, data: { message: ' ', data: ' 재고가 없습니다 ' } }, {}, 'business', '재고가 없습니다'],
  [{ status: 400, ...page }, {}, 'unknown', 'HTTP 400'],
  [{ status: 302, data: { message: 'moved' } }, {}, 'unknown', 'HTTP 302'],
  [{ status: 200, ...page }, { mainChecked: true }, 'ok'],
  [{ status: 200, data: '', parsed: false, length: 0 }, { emptyBodyOk: true }, 'empty'],
  [{ status: 200, ...page }, {}, 'drift', 'HTTP 200 비JSON 본문 1234자'],
  [{ status: 200, ...page }, undefined, 'drift', 'HTTP 200 비JSON 본문 1234자'],
  [{ status: 200, data: { a: 1 } }, { expect: { a: 'string' } }, 'drift', '기대 구조와 다름'],
  [{ status: 200, data: { a: 1 } }, { expect: { a: 'number' } }, 'ok'],
])('%j to %j is %s', (answer, endpoint, kind, reason) => {
  const verdict = judgeSt11Response(endpoint && { path, ...endpoint }, answer)
  expect(verdict).toMatchObject(reason === undefined ? { kind } : { kind: 'failure', cls: kind, reason })
})

const seller = { authStatus: 200, authData: { resultCode: 'SUCCESS', login: true, seller: true } }
const unread = '11번가 로그인 상태를 확인하지 못했습니다.'

test.each<[AccountAnswers, string, string?]>([
  [{ ...seller, authStatus: 401 }, 'logged-out'],
  [{ authStatus: 200, authData: { resultCode: 'FAIL', status: 403 } }, 'logged-out'],
  [{ authStatus: 200, authData: { resultCode: 'FAIL', status: 500 } }, 'error', unread],
  [{ authStatus: 200, authData: { resultCode: 'SUCCESS', login: true, seller: false } }, 'logged-out'],
  [{ authStatus: 500, authData: undefined }, 'error', unread],
  [{ ...seller, sellerStatus: 400 }, 'logged-out'],
  [{ ...seller, sellerStatus: 404 }, 'error', '11번가 판매자 정보를 불러오지 못했습니다.'],
  [
    { ...seller, sellerStatus: 200, sellerData: { sellerNo: '7' } },
    'error',
    '11번가 판매자 응답 형식이 변경되었습니다.',
  ],
  [{ ...seller, sellerStatus: 200, sellerData: { sellerNo: 8 } }, 'wrong-account'],
  [{ ...seller, sellerStatus: 200, sellerData: { sellerNo: 7 } }, 'logged-in'],
])('%j means %s', (answers, state, message) => {
  expect(classifySt11Status(answers, 7)).toMatchObject(message === undefined ? { state } : { state, message })
})

test('only a page that leads to the second factor counts as one', () => {
  const address = 'https://soffice.example/jsp/auth/twoFactorAuth.jsp?x=1'
  expect(isSt11TwoFactorPage(`<script>window.parent.location.href = '${address}'</script>`)).toBe(true)
  expect(isSt11TwoFactorPage(`<a href="${address}">location.href</a>`)).toBe(false)
  expect(isSt11TwoFactorPage({ script: `location.href='${address}'` })).toBe(false)
  expect(withTwoFactor({ state: 'logged-in' }, true)).toEqual({
    state: 'logged-out',
    message: ST11_TWO_FACTOR_MESSAGE,
  })
  expect(withTwoFactor({ state: 'wrong-account' }, true)).toEqual({ state: 'wrong-account' })
})

test('a block says whose address is banned, and when it is worth asking again', () => {
  const banned = { code: '1006', rayId: '8f2a', ip: '1.2.3.4' }
  expect(st11BlockMessage(banned)).toMatch(/^11번가가 이 인터넷 주소\(IP 1\.2\.3\.4\)의 .* \(Ray ID 8f2a\)$/)
  expect(st11BlockMessage({ code: '1007' })).toContain('주소(IP)의 접속을')
  expect(st11BlockMessage({ code: '1020' })).toContain('(Cloudflare 1020). 11번가 셀러오피스에 문의하세요.')
  const at = (minutes: number) => new Date(2026, 0, 5, 9, minutes).getTime()
  expect(st11CooldownHint(at(30))).toBe('09:30 이후 자동으로 다시 확인합니다.')
  expect(st11CooldownHint(at(30), { skipped: at(5) })).toBe(
    '09:05에 이미 다시 확인했습니다. 09:10 이후에 다시 누르거나, 09:30 이후 자동 확인을 기다리세요.',
  )
  expect([undefined, at(5), at(5) + 1].map((last) => st11ManualProbeAllowed(last, at(10)))).toEqual([
    true,
    true,
    false,
  ])
})

test('the clue from a page has neither tags nor secrets', () => {
  const html = `<!-- <b>note</b> --><p>점검  중 <a>https://a.example/x?token=1#y</a> hana@a.example 1234567890</p>`
  expect(st11BodyHint(html)).toBe('점검 중 https://a.example/x [이메일 삭제] [번호 삭제]')
  expect(st11BodyHint('<br><!-- -->')).toBe('')
  expect(st11BodyHint(' ({"list":[{"rcvrNm":"홍길동","rcvrBaseAddr":"서울 마포')).toBe('')
  expect(st11BodyHint('가'.repeat(500))).toHaveLength(200)
})
