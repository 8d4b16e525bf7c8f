import { expect, test } from 'vitest'
import { autoOrderShop } from './auto-order/auto-order-shop'

test.each([
  ['refuses the account', { state: 'error', message: 'HTTP 401: UNAUTHENTICATED' }, '비밀번호'],
  [
    'was never told an account',
    { state: 'no-credential', message: '오너클랜 접속정보가 없습니다' },
    '접속정보',
  ],
  ['is down', { state: 'error', message: 'HTTP 503' }, '주문관리'],
] as const)(
  'the notice of orders that wait because the supplier %s says what to do',
  async (_, ownerclan, told) => {
    const { work, autoOrder } = autoOrderShop()
    work.order('1', { ownerclan: { state: 'error', linkCount: 0 } })
    await work.hours(5, async () => {
      Object.assign(work.snapshot.stores[0]!, { ownerclan })
      await autoOrder.run()
    })
    expect(work.notices.map(({ body }) => body)).toEqual([expect.stringContaining(told)])
  },
)
