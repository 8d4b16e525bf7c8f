import { expect, test } from 'vitest'
import { CodedError } from '../../base/errors'
import { MarketRequestError } from '../center/center-answer'
import { refusedLine, sendLines, sendTogether } from './sending-lines'
import { MarketBlockError } from '../traffic/market-cooldown'

const refused = (status: number) => new MarketRequestError(`거절 ${status}`, { status, cls: 'upstream' })

test.each<[string, Error, boolean]>([
  ['too many requests before it', refused(429), true],
  ['a block', new MarketBlockError('BLOCKED', '차단', { code: '1015' }), true],
  ['a login that has ended', new CodedError('TWO_FACTOR', '2단계 인증', { cls: 'auth' }), true],
  ['a failure of the center', refused(500), false],
  ['no answer', new CodedError('TIMEOUT', '시간 초과'), false],
])(
  'lines that have left may be sent again only if nobody has looked at them: %s',
  async (_, error, isAgain) => {
    const result = await sendLines(
      ['1'],
      () => {},
      async (leaving) => {
        leaving()
        throw error
      },
    )
    expect(result).toEqual(
      isAgain
        ? { unsent: [{ productOrderNo: '1', reason: expect.stringContaining(error.message), again: true }] }
        : { error },
    )
  },
)

test.each([
  ['시스템 오류가 발생했습니다.', true],
  ['요청을 처리 중에 문제가 발생하였습니다', true],
  ['일시적인 장애입니다. 잠시 후 다시 시도해 주세요.', true],
  ['HTTP 400', true],
  ['송장 등록 요청 실패(HTTP 400)', true],
  ['송장 등록 요청 실패(HTTP 400 · 발송할 수 없는 주문입니다.)', undefined],
  ['이미 처리 중인 클레임이 있습니다.', undefined],
  ['송장번호 오류: 등록할 수 없는 번호입니다.', undefined],
])('only what a marketplace has against a line itself is final: %s', (reason, again) => {
  expect(refusedLine('1', reason).again).toBe(again)
})

test('when lines are refused together, each is sent alone, and only the one to blame has failed', async () => {
  const requests: string[] = []
  const rows = ['1', '2', '3'].map((productOrderNo) => ({ productOrderNo }))
  const refusal = new MarketRequestError('송장번호가 맞지 않습니다.', { status: 400 })
  const result = await sendTogether(
    rows,
    () => {},
    async (part, leaving) => {
      leaving()
      const numbers = part.map(({ productOrderNo }) => productOrderNo).join('')
      requests.push(numbers)
      if (numbers.includes('2')) throw refusal
    },
  )
  expect(requests).toEqual(['123', '1', '2', '3'])
  expect(result).toEqual({ failed: [], refused: [{ productOrderNo: '2', reason: refusal.reason }] })
})
