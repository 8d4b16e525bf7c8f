import { expect, test } from 'vitest'
import { CodedError } from '../base/errors'
import { MarketRequestError } from './center/center-answer'
import { sendLines } from './sending-lines'
import { MarketBlockError } from './traffic/market-cooldown'

const refused = (status: number) => new MarketRequestError(`HTTP ${status}`, { status, cls: 'upstream' })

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
      isAgain ? { unsent: [{ productOrderNo: '1', reason: error.message, again: true }] } : { error },
    )
  },
)
