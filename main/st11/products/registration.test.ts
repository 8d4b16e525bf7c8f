import { expect, test } from 'vitest'
import { registrationPause } from './registration'

test('a release can pause all registrations', () => {
  expect(registrationPause(true)).toMatchObject({
    cls: 'business',
    message: '11번가 상품 등록은 잠시 중단했습니다. 11번가가 접속을 차단해 상품을 등록할 수 없습니다.',
  })
  expect(registrationPause(false)).toBeUndefined()
})
