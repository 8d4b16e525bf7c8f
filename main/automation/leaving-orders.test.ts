import { expect, test } from 'vitest'
import { DAY, HOUR, nextKoreanDay } from '../../shared/base/time'
import { tellOfLeavingOrders } from './leaving-orders'
import { someWork } from './testing'

test('an open order is told of once, on its last day on the board', () => {
  const work = someWork()
  const today = nextKoreanDay(work.clock.now()) - DAY
  const at = (days: number, hour = 0) => ({ paidAt: today - days * DAY + hour * HOUR })
  work.order('new', at(28))
  work.order('old', at(29))
  work.order('old too', {
    ...at(29, 23),
    claimStatus: 'CANCEL_REQUEST',
    category: '취소요청',
    section: 'claim',
  })
  work.order('sent', { ...at(29), productOrderStatus: 'DELIVERING', section: 'done' })
  tellOfLeavingOrders(work.deps)
  tellOfLeavingOrders(work.deps)
  expect(work.notices.map(({ title }) => title)).toEqual(['내일부터 목록에 없는 미처리 주문 2건'])
  work.pass(DAY)
  tellOfLeavingOrders(work.deps)
  expect(work.notices.map(({ title }) => title).at(-1)).toBe('내일부터 목록에 없는 미처리 주문 1건')
})
