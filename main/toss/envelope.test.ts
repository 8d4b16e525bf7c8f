import { expect, test } from 'vitest'
import { readAnswer } from '../market/center/center-answer'
import { judgeTossResponse, unwrapTossResponse } from './envelope'
import { TossRequestError } from './toss-error'

const CHANGED = '토스쇼핑 응답 형식이 변경되었습니다.'
const failed = (errorCode?: string, reason?: string) => ({
  resultType: 'FAIL',
  error: { errorCode, reason },
})

interface Example {
  status?: number
  body: unknown
  /** What the caller gets, or why it gets nothing. */
  payload?: unknown
  refused?: object
  cls?: string
}

test.each<Example>([
  { body: { resultType: 'SUCCESS', success: { id: 1 } }, payload: { id: 1 } },
  // The caller knows whether it can do without what is missing.
  { body: { resultType: 'SUCCESS', success: null }, payload: null, cls: 'drift' },
  { body: { resultType: 'SUCCESS' }, refused: { message: CHANGED }, cls: 'drift' },
  { body: {}, refused: { message: CHANGED }, cls: 'drift' },
  { body: '<html>', refused: { message: CHANGED }, cls: 'drift' },
  { body: '', refused: { message: CHANGED }, cls: 'drift' },
  {
    body: failed('E7', '이미 발송됨'),
    refused: { message: '이미 발송됨', errorCode: 'E7' },
    cls: 'business',
  },
  { body: failed('401'), refused: { errorCode: '401' }, cls: 'auth' },
  { status: 401, body: '', refused: { message: 'HTTP 401' }, cls: 'auth' },
  { status: 403, body: failed('E', '권한 없음'), refused: { message: '권한 없음' }, cls: 'business' },
  { status: 403, body: '', refused: { message: 'HTTP 403' }, cls: 'unknown' },
  { status: 404, body: { path: '/gone' }, refused: { message: 'HTTP 404' }, cls: 'drift' },
  { status: 429, body: '', refused: { message: expect.stringContaining('요청이 많아') }, cls: 'upstream' },
  { status: 500, body: failed('E', '점검 중'), refused: { message: '점검 중' }, cls: 'upstream' },
])('$status $body', ({ status = 200, body, payload, refused, cls }) => {
  const answer = readAnswer(status, typeof body === 'string' ? body : JSON.stringify(body))
  const verdict = judgeTossResponse({ expect: { id: 'number' } }, answer)
  expect(verdict).toMatchObject(cls === undefined ? { kind: 'ok' } : { kind: 'failure', cls })
  const open = () => unwrapTossResponse(answer, verdict, 'GET /x')
  if (refused === undefined) {
    expect(open()).toEqual(payload)
    return
  }
  expect(open).toThrow(TossRequestError)
  expect(open).toThrow(expect.objectContaining({ ...refused, status, cls, request: 'GET /x' }))
})
