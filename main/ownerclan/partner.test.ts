import { expect, test, vi } from 'vitest'
import { KovelaApiError } from '../account/kovela-request'
import { OwnerclanPartner } from './partner'
import { OcRequestError } from './request-error'

const denied = new OcRequestError('권한이 아직 없습니다', { accessDenied: true })

/** An account that may read items as soon as it is registered. */
function shop(answers: (() => Promise<{ status: string }>)[]) {
  let registered = false
  const register = vi.fn(async () => {
    const answer = await (answers.shift() ?? (async () => ({ status: 'registered' })))()
    registered = true
    return answer
  })
  const read = vi.fn(async () => {
    if (!registered) throw denied
    return 'item'
  })
  return { partner: new OwnerclanPartner({ register }), register, read }
}

test('reads that are refused at the same time are repeated after one registration', async () => {
  const { partner, register, read } = shop([])
  const lookup = () => partner.lookup('s1', ' hana ', read)
  expect(await Promise.all([lookup(), lookup()])).toEqual(['item', 'item'])
  expect([register.mock.calls.length, read.mock.calls.length]).toEqual([1, 4])
  read.mockRejectedValue(denied)
  await expect(lookup()).rejects.toBe(denied)
  expect([register.mock.calls.length, read.mock.calls.length]).toEqual([1, 5])
})

test('a failure passes, a refusal stays', async () => {
  const fail = (status: number, code: string, message: string) => async () => {
    throw new KovelaApiError(status, code, message)
  }
  const { partner, register, read } = shop([
    fail(503, 'DOWN', '점검 중'),
    fail(502, 'OWNERCLAN_PARTNER_REJECTED', '탈퇴한 회원'),
  ])
  await expect(partner.lookup('s1', 'hana', read)).rejects.toBe(denied)
  const refused = '오너클랜이 코벨라 파트너 등록을 거절했습니다: 탈퇴한 회원'
  await expect(partner.lookup('s1', 'hana', read)).rejects.toThrow(refused)
  await expect(partner.lookup('s1', 'hana', read)).rejects.toThrow(refused)
  expect(register).toHaveBeenCalledTimes(2)
})
