import { expect, test } from 'vitest'
import { systemClock as clock } from '../../base/clock'
import { CodedError } from '../../base/errors'
import { centerFailure, deadline } from './center-deadline'

const never = () => new Promise<never>(() => {})
const stopped = { message: '수집이 중지되었습니다.' }

test('ends work that takes too long or is stopped, and passes on every other end', async () => {
  expect(await deadline(clock, async () => 'done', 1000, 'late')).toBe('done')
  await expect(deadline(clock, () => Promise.reject(new Error('its own')), 1000, 'late')).rejects.toThrow(
    /^its own$/,
  )
  await expect(deadline(clock, never, 5, '센터 시간 초과')).rejects.toMatchObject({
    message: '센터 시간 초과',
    cls: 'upstream',
  })
  const stop = new AbortController()
  const running = deadline(clock, never, 1000, 'late', stop.signal)
  stop.abort()
  await expect(running).rejects.toMatchObject(stopped)
  await expect(deadline(clock, never, 1000, 'late', stop.signal)).rejects.toMatchObject(stopped)
})

test.each([
  [undefined, 'The session ended while it was opened', 'unknown'],
  ['PAGE_LOAD_FAILED', 'The page could not be loaded: net::ERR_CONNECTION_REFUSED', 'network'],
  ['ERR_NAME_NOT_RESOLVED', 'Nothing answered: ERR_NAME_NOT_RESOLVED', 'network'],
  ['PAGE_TIMEOUT', 'The script did not end in time.', 'upstream'],
])('the seller reads no words of the browser: %s', (code, message, cls) => {
  expect(centerFailure(Object.assign(new Error(message), { code }))).toMatchObject({
    message: '센터에 연결할 수 없습니다.',
    cls,
  })
  const ofScript = new Error('주문 조회 실패')
  expect(centerFailure(ofScript)).toBe(ofScript)
  const own = new CodedError('TIMEOUT', '페이지 로드 시간 초과 (30초)')
  expect(centerFailure(own)).toBe(own)
})
