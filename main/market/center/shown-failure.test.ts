/*
 * Checks which messages of a failed request reach the seller unchanged, and which give way to a
 * sentence about the center or the login.
 */
import { expect, test } from 'vitest'
import { St11RequestError } from '../../st11/session-response'
import { shownFailure } from './shown-failure'

// Every row has the status 503, so the text alone decides. The `·` in the third keeps it from
// counting as a bare status.
test.each([
  ['HTTP 503', '11번가 셀러오피스가 응답하지 않습니다. 잠시 후 다시 시도하세요.'],
  ['GraphQL 조회 오류 (orderStatus)', '11번가 셀러오피스가 응답하지 않습니다. 잠시 후 다시 시도하세요.'],
  ['HTTP 400 · 상품명을 확인해 주세요.', 'HTTP 400 · 상품명을 확인해 주세요.'],
  ['주소를 저장하지 못했습니다.', '주소를 저장하지 못했습니다.'],
])('the seller reads of %s: %s', (message, shown) => {
  expect(shownFailure(new St11RequestError(message, { status: 503 }))).toBe(shown)
})

test('the seller reads where to log in, not the status of the refusal', () => {
  const error = new St11RequestError('HTTP 401', { status: 401 })
  expect(shownFailure(error)).toBe('11번가 로그인이 필요합니다.')
})
